import type { PostgresStatements } from './statements.ts';

/** Analyses, training, auto-chat and the automation rhythm. Each step succeeds again on its own tables. */
export const versions7To21: readonly PostgresStatements[] = [
  {
    version: 7,
    name: 'conversation_intelligence_and_followups',
    sql: `
      CREATE TABLE IF NOT EXISTS conversation_analyses (
        id TEXT PRIMARY KEY,
        conversation_id TEXT NOT NULL UNIQUE REFERENCES conversations(id) ON DELETE CASCADE,
        account_id TEXT NOT NULL REFERENCES channel_accounts(id) ON DELETE CASCADE,
        status TEXT NOT NULL CHECK (status IN ('ready', 'failed')),
        summary TEXT NOT NULL,
        key_points_json TEXT NOT NULL DEFAULT '[]',
        traits_json TEXT NOT NULL DEFAULT '[]',
        buying_intent TEXT NOT NULL,
        risk_level TEXT NOT NULL,
        next_action TEXT NOT NULL,
        source_message_count INTEGER NOT NULL DEFAULT 0,
        error TEXT,
        generated_at TIMESTAMPTZ NOT NULL,
        updated_at TIMESTAMPTZ NOT NULL
      );
      CREATE INDEX IF NOT EXISTS conversation_analyses_account_idx
        ON conversation_analyses (account_id, updated_at);

      CREATE TABLE IF NOT EXISTS conversation_followups (
        id TEXT PRIMARY KEY,
        conversation_id TEXT NOT NULL REFERENCES conversations(id) ON DELETE CASCADE,
        analysis_id TEXT NOT NULL REFERENCES conversation_analyses(id) ON DELETE CASCADE,
        source_key TEXT NOT NULL,
        title TEXT NOT NULL,
        reason TEXT NOT NULL,
        priority TEXT NOT NULL,
        due_at TIMESTAMPTZ NOT NULL,
        status TEXT NOT NULL CHECK (status IN ('pending', 'completed', 'dismissed')),
        evidence_message_ids_json TEXT NOT NULL DEFAULT '[]',
        created_at TIMESTAMPTZ NOT NULL,
        updated_at TIMESTAMPTZ NOT NULL,
        UNIQUE (conversation_id, source_key)
      );
      CREATE INDEX IF NOT EXISTS conversation_followups_status_idx ON conversation_followups (status, due_at);`,
  },
  {
    version: 8,
    name: 'automation_rhythm_center',
    sql: `
      CREATE TABLE IF NOT EXISTS automation_settings (
        id TEXT PRIMARY KEY,
        analysis_interval_hours INTEGER NOT NULL DEFAULT 6,
        daily_todo_hour INTEGER NOT NULL DEFAULT 9,
        daily_todo_minute INTEGER NOT NULL DEFAULT 0,
        timezone TEXT NOT NULL DEFAULT 'Asia/Shanghai',
        enabled INTEGER NOT NULL DEFAULT 1,
        last_analysis_at TIMESTAMPTZ,
        next_analysis_at TIMESTAMPTZ,
        last_daily_todo_at TIMESTAMPTZ,
        next_daily_todo_at TIMESTAMPTZ,
        last_run_status TEXT NOT NULL DEFAULT 'idle',
        last_run_summary TEXT NOT NULL DEFAULT '',
        updated_at TIMESTAMPTZ NOT NULL,
        owner_user_id TEXT UNIQUE
      );

      CREATE TABLE IF NOT EXISTS automation_deliveries (
        id TEXT PRIMARY KEY,
        owner_user_id TEXT NOT NULL,
        followup_id TEXT NOT NULL,
        run_date DATE NOT NULL,
        delivery_type TEXT NOT NULL,
        created_at TIMESTAMPTZ NOT NULL,
        UNIQUE (owner_user_id, followup_id, run_date, delivery_type)
      );`,
  },
  {
    version: 9,
    name: 'automation_run_history',
    sql: `
      CREATE TABLE IF NOT EXISTS automation_runs (
        id TEXT PRIMARY KEY,
        owner_user_id TEXT,
        trigger TEXT NOT NULL CHECK (trigger IN ('scheduled', 'manual')),
        status TEXT NOT NULL CHECK (status IN ('running', 'success', 'failed')),
        total_conversations INTEGER NOT NULL DEFAULT 0,
        processed_conversations INTEGER NOT NULL DEFAULT 0,
        analysis_updated INTEGER NOT NULL DEFAULT 0,
        todos_created INTEGER NOT NULL DEFAULT 0,
        notifications_sent INTEGER NOT NULL DEFAULT 0,
        skipped INTEGER NOT NULL DEFAULT 0,
        current_conversation TEXT,
        error TEXT,
        started_at TIMESTAMPTZ NOT NULL,
        finished_at TIMESTAMPTZ,
        updated_at TIMESTAMPTZ NOT NULL
      );
      CREATE INDEX IF NOT EXISTS automation_runs_owner_started_idx
        ON automation_runs (owner_user_id, started_at DESC);`,
  },
  {
    version: 10,
    name: 'conversation_trait_feedback',
    sql: `
      CREATE TABLE IF NOT EXISTS conversation_trait_feedback (
        id TEXT PRIMARY KEY,
        conversation_id TEXT NOT NULL REFERENCES conversations(id) ON DELETE CASCADE,
        trait_key TEXT NOT NULL,
        trait_label TEXT NOT NULL,
        verdict TEXT NOT NULL CHECK (verdict IN ('confirmed', 'rejected')),
        correction_text TEXT,
        actor_user_id TEXT NOT NULL,
        created_at TIMESTAMPTZ NOT NULL,
        updated_at TIMESTAMPTZ NOT NULL,
        UNIQUE (conversation_id, trait_key)
      );
      CREATE INDEX IF NOT EXISTS conversation_trait_feedback_conversation_idx
        ON conversation_trait_feedback (conversation_id, updated_at DESC);`,
  },
  {
    version: 11,
    name: 'commercial_intelligence',
    sql: `
      ALTER TABLE automation_settings ADD COLUMN IF NOT EXISTS intelligence_mode TEXT NOT NULL DEFAULT 'rules';
      ALTER TABLE automation_settings ADD COLUMN IF NOT EXISTS intelligence_provider_id TEXT;
      ALTER TABLE conversation_analyses ADD COLUMN IF NOT EXISTS engine TEXT NOT NULL DEFAULT 'rules';
      ALTER TABLE conversation_analyses ADD COLUMN IF NOT EXISTS model TEXT;
      ALTER TABLE conversation_analyses ADD COLUMN IF NOT EXISTS prompt_version TEXT NOT NULL DEFAULT 'rules-v1';`,
  },
  {
    version: 12,
    name: 'automation_delivery_tracking',
    sql: `
      ALTER TABLE automation_deliveries ADD COLUMN IF NOT EXISTS status TEXT NOT NULL DEFAULT 'success';
      ALTER TABLE automation_deliveries ADD COLUMN IF NOT EXISTS attempts INTEGER NOT NULL DEFAULT 1;
      ALTER TABLE automation_deliveries ADD COLUMN IF NOT EXISTS external_id TEXT;
      ALTER TABLE automation_deliveries ADD COLUMN IF NOT EXISTS last_error TEXT;
      ALTER TABLE automation_deliveries ADD COLUMN IF NOT EXISTS next_retry_at TIMESTAMPTZ;
      ALTER TABLE automation_deliveries ADD COLUMN IF NOT EXISTS updated_at TIMESTAMPTZ;
      UPDATE automation_deliveries SET updated_at = created_at WHERE updated_at IS NULL;
      CREATE INDEX IF NOT EXISTS automation_deliveries_status_idx
        ON automation_deliveries (owner_user_id, status, next_retry_at);`,
  },
  {
    version: 13,
    name: 'training_and_auto_chat',
    sql: `
      CREATE TABLE IF NOT EXISTS training_profiles (
        id TEXT PRIMARY KEY,
        owner_user_id TEXT NOT NULL,
        account_id TEXT REFERENCES channel_accounts(id) ON DELETE CASCADE,
        name TEXT NOT NULL,
        status TEXT NOT NULL DEFAULT 'ready',
        engine TEXT NOT NULL DEFAULT 'rules',
        model TEXT,
        sample_count INTEGER NOT NULL DEFAULT 0,
        exchange_count INTEGER NOT NULL DEFAULT 0,
        conversation_count INTEGER NOT NULL DEFAULT 0,
        message_count INTEGER NOT NULL DEFAULT 0,
        languages_json TEXT NOT NULL DEFAULT '[]',
        tone TEXT NOT NULL DEFAULT '',
        summary TEXT NOT NULL DEFAULT '',
        guidelines_json TEXT NOT NULL DEFAULT '[]',
        signature_phrases_json TEXT NOT NULL DEFAULT '[]',
        guardrails_json TEXT NOT NULL DEFAULT '[]',
        examples_json TEXT NOT NULL DEFAULT '[]',
        source_from TIMESTAMPTZ,
        source_to TIMESTAMPTZ,
        error TEXT,
        trained_at TIMESTAMPTZ NOT NULL,
        created_at TIMESTAMPTZ NOT NULL,
        updated_at TIMESTAMPTZ NOT NULL
      );
      CREATE INDEX IF NOT EXISTS training_profiles_owner_idx ON training_profiles (owner_user_id, trained_at DESC);

      CREATE TABLE IF NOT EXISTS auto_chat_settings (
        id TEXT PRIMARY KEY,
        owner_user_id TEXT NOT NULL,
        account_id TEXT NOT NULL DEFAULT '',
        enabled INTEGER NOT NULL DEFAULT 0,
        mode TEXT NOT NULL DEFAULT 'off',
        profile_id TEXT,
        provider_id TEXT,
        language TEXT NOT NULL DEFAULT 'auto',
        tone TEXT NOT NULL DEFAULT '',
        daily_limit INTEGER NOT NULL DEFAULT 40,
        min_interval_minutes INTEGER NOT NULL DEFAULT 5,
        active_hours_start INTEGER NOT NULL DEFAULT 8,
        active_hours_end INTEGER NOT NULL DEFAULT 22,
        timezone TEXT NOT NULL DEFAULT 'Asia/Shanghai',
        escalate_keywords_json TEXT NOT NULL DEFAULT '[]',
        guardrails_json TEXT NOT NULL DEFAULT '[]',
        confidence_threshold REAL NOT NULL DEFAULT 0.6,
        last_run_at TIMESTAMPTZ,
        updated_at TIMESTAMPTZ NOT NULL,
        UNIQUE (owner_user_id, account_id)
      );

      CREATE TABLE IF NOT EXISTS auto_chat_drafts (
        id TEXT PRIMARY KEY,
        owner_user_id TEXT NOT NULL,
        account_id TEXT NOT NULL,
        conversation_id TEXT NOT NULL REFERENCES conversations(id) ON DELETE CASCADE,
        inbound_message_id TEXT,
        inbound_body TEXT NOT NULL DEFAULT '',
        body TEXT NOT NULL DEFAULT '',
        edited INTEGER NOT NULL DEFAULT 0,
        status TEXT NOT NULL DEFAULT 'pending',
        mode TEXT NOT NULL DEFAULT 'draft',
        confidence REAL NOT NULL DEFAULT 0,
        reason TEXT NOT NULL DEFAULT '',
        engine TEXT NOT NULL DEFAULT 'rules',
        model TEXT,
        profile_id TEXT,
        message_id TEXT,
        error TEXT,
        run_date DATE NOT NULL,
        created_at TIMESTAMPTZ NOT NULL,
        sent_at TIMESTAMPTZ,
        updated_at TIMESTAMPTZ NOT NULL,
        UNIQUE (conversation_id, inbound_message_id)
      );
      CREATE INDEX IF NOT EXISTS auto_chat_drafts_owner_status_idx
        ON auto_chat_drafts (owner_user_id, status, created_at DESC);
      CREATE INDEX IF NOT EXISTS auto_chat_drafts_daily_idx ON auto_chat_drafts (owner_user_id, run_date, status);`,
  },
  {
    version: 14,
    name: 'auto_chat_cli_engine',
    sql: `
      ALTER TABLE auto_chat_settings ADD COLUMN IF NOT EXISTS engine TEXT NOT NULL DEFAULT 'auto';
      ALTER TABLE auto_chat_settings ADD COLUMN IF NOT EXISTS cli_model TEXT NOT NULL DEFAULT '';
      ALTER TABLE auto_chat_settings ADD COLUMN IF NOT EXISTS cli_effort TEXT NOT NULL DEFAULT '';`,
  },
  {
    version: 15,
    name: 'training_library',
    sql: `
      CREATE TABLE IF NOT EXISTS training_library_entries (
        id TEXT PRIMARY KEY,
        owner_user_id TEXT NOT NULL,
        account_id TEXT REFERENCES channel_accounts(id) ON DELETE CASCADE,
        kind TEXT NOT NULL DEFAULT 'qa',
        question TEXT NOT NULL,
        answer TEXT NOT NULL,
        tags_json TEXT NOT NULL DEFAULT '[]',
        languages_json TEXT NOT NULL DEFAULT '[]',
        priority INTEGER NOT NULL DEFAULT 100,
        enabled INTEGER NOT NULL DEFAULT 1,
        source TEXT NOT NULL DEFAULT 'manual',
        fingerprint TEXT NOT NULL DEFAULT '',
        hit_count INTEGER NOT NULL DEFAULT 0,
        created_at TIMESTAMPTZ NOT NULL,
        updated_at TIMESTAMPTZ NOT NULL
      );
      CREATE INDEX IF NOT EXISTS training_library_owner_kind_idx
        ON training_library_entries (owner_user_id, kind, enabled);
      CREATE INDEX IF NOT EXISTS training_library_fingerprint_idx
        ON training_library_entries (owner_user_id, fingerprint);`,
  },
  {
    version: 16,
    name: 'training_library_status',
    sql: `
      ALTER TABLE training_library_entries ADD COLUMN IF NOT EXISTS status TEXT NOT NULL DEFAULT 'active';
      CREATE INDEX IF NOT EXISTS training_library_owner_status_idx
        ON training_library_entries (owner_user_id, status);`,
  },
  {
    version: 17,
    name: 'followup_sync',
    sql: `
      CREATE TABLE IF NOT EXISTS followup_sync_runs (
        id TEXT PRIMARY KEY,
        owner_user_id TEXT NOT NULL,
        run_date DATE NOT NULL,
        trigger TEXT NOT NULL DEFAULT 'scheduled',
        status TEXT NOT NULL DEFAULT 'running',
        timezone TEXT NOT NULL DEFAULT 'Asia/Shanghai',
        conversations_scanned INTEGER NOT NULL DEFAULT 0,
        message_count INTEGER NOT NULL DEFAULT 0,
        customers_matched INTEGER NOT NULL DEFAULT 0,
        activities_written INTEGER NOT NULL DEFAULT 0,
        leads_created INTEGER NOT NULL DEFAULT 0,
        leads_existing INTEGER NOT NULL DEFAULT 0,
        skipped INTEGER NOT NULL DEFAULT 0,
        ambiguous INTEGER NOT NULL DEFAULT 0,
        engine TEXT NOT NULL DEFAULT 'none',
        model TEXT,
        notification_sent INTEGER NOT NULL DEFAULT 0,
        error TEXT,
        summary TEXT NOT NULL DEFAULT '',
        started_at TIMESTAMPTZ NOT NULL,
        finished_at TIMESTAMPTZ,
        updated_at TIMESTAMPTZ NOT NULL,
        UNIQUE (owner_user_id, run_date)
      );
      CREATE INDEX IF NOT EXISTS followup_sync_runs_owner_date_idx
        ON followup_sync_runs (owner_user_id, run_date DESC);

      CREATE TABLE IF NOT EXISTS followup_sync_items (
        id TEXT PRIMARY KEY,
        run_id TEXT NOT NULL REFERENCES followup_sync_runs(id) ON DELETE CASCADE,
        owner_user_id TEXT NOT NULL,
        conversation_key TEXT NOT NULL,
        contact_name TEXT NOT NULL DEFAULT '',
        contact_phone TEXT NOT NULL DEFAULT '',
        kind TEXT NOT NULL DEFAULT 'skipped',
        status TEXT NOT NULL DEFAULT 'skipped',
        customer_id TEXT,
        lead_id TEXT,
        activity_id TEXT,
        message_count INTEGER NOT NULL DEFAULT 0,
        summary TEXT NOT NULL DEFAULT '',
        error TEXT,
        created_at TIMESTAMPTZ NOT NULL,
        UNIQUE (run_id, conversation_key)
      );
      CREATE INDEX IF NOT EXISTS followup_sync_items_run_idx ON followup_sync_items (run_id, created_at);

      ALTER TABLE automation_settings ADD COLUMN IF NOT EXISTS followup_sync_enabled INTEGER NOT NULL DEFAULT 0;
      ALTER TABLE automation_settings ADD COLUMN IF NOT EXISTS followup_sync_hour INTEGER NOT NULL DEFAULT 19;
      ALTER TABLE automation_settings ADD COLUMN IF NOT EXISTS followup_sync_minute INTEGER NOT NULL DEFAULT 0;
      ALTER TABLE automation_settings ADD COLUMN IF NOT EXISTS last_followup_sync_at TIMESTAMPTZ;
      ALTER TABLE automation_settings ADD COLUMN IF NOT EXISTS next_followup_sync_at TIMESTAMPTZ;`,
  },
  {
    version: 18,
    name: 'training_profile_feedback',
    sql: `
      ALTER TABLE training_profiles ADD COLUMN IF NOT EXISTS hit_count INTEGER NOT NULL DEFAULT 0;
      ALTER TABLE training_profiles ADD COLUMN IF NOT EXISTS last_hit_at TIMESTAMPTZ;
      ALTER TABLE training_profiles ADD COLUMN IF NOT EXISTS input_fingerprint TEXT;`,
  },
  {
    version: 19,
    name: 'training_library_observability',
    sql: `
      ALTER TABLE training_library_entries ADD COLUMN IF NOT EXISTS verified BOOLEAN NOT NULL DEFAULT false;
      ALTER TABLE training_library_entries ADD COLUMN IF NOT EXISTS adopted_count INTEGER NOT NULL DEFAULT 0;
      ALTER TABLE training_library_entries ADD COLUMN IF NOT EXISTS last_hit_at TIMESTAMPTZ;
      ALTER TABLE training_library_entries ADD COLUMN IF NOT EXISTS last_adopted_at TIMESTAMPTZ;
      ALTER TABLE auto_chat_drafts ADD COLUMN IF NOT EXISTS library_entry_ids_json TEXT;
      UPDATE training_library_entries SET verified = true WHERE source = 'manual';`,
  },
  {
    version: 20,
    name: 'training_knowledge_bases',
    sql: `
      ALTER TABLE training_library_entries ADD COLUMN IF NOT EXISTS kb_id VARCHAR(191) NOT NULL DEFAULT '';
      CREATE INDEX IF NOT EXISTS training_library_kb_idx ON training_library_entries (kb_id, enabled, status);

      CREATE TABLE IF NOT EXISTS training_kb_subscriptions (
        owner_user_id VARCHAR(191) NOT NULL,
        kb_id VARCHAR(191) NOT NULL,
        synced_at TIMESTAMPTZ NOT NULL,
        PRIMARY KEY (owner_user_id, kb_id)
      );`,
  },
  {
    version: 21,
    name: 'training_library_source_ref',
    sql: `
      ALTER TABLE training_library_entries ADD COLUMN IF NOT EXISTS source_title VARCHAR(255) NOT NULL DEFAULT '';
      ALTER TABLE training_library_entries ADD COLUMN IF NOT EXISTS source_anchor VARCHAR(64) NOT NULL DEFAULT '';
      ALTER TABLE training_library_entries ADD COLUMN IF NOT EXISTS source_note VARCHAR(512) NOT NULL DEFAULT '';`,
  },
];
