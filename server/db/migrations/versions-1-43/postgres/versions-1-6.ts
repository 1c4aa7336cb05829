import type { PostgresStatements } from './statements.ts';

/** Channels and messages. These steps also complete a database that already holds some of their tables. */
export const versions1To6: readonly PostgresStatements[] = [
  {
    version: 1,
    name: 'initial_schema',
    sql: `
      CREATE TABLE IF NOT EXISTS channel_accounts (
        id TEXT PRIMARY KEY,
        name TEXT NOT NULL,
        provider TEXT NOT NULL,
        phone TEXT,
        avatar_url TEXT,
        status TEXT NOT NULL,
        purpose_label TEXT NOT NULL DEFAULT '',
        lead_types_json TEXT NOT NULL DEFAULT '[]',
        region TEXT NOT NULL DEFAULT '',
        priority INTEGER NOT NULL DEFAULT 100,
        risk_accepted INTEGER NOT NULL DEFAULT 0,
        last_connected_at TIMESTAMPTZ,
        last_event_at TIMESTAMPTZ,
        last_error TEXT,
        qr_data_url TEXT,
        created_at TIMESTAMPTZ NOT NULL,
        updated_at TIMESTAMPTZ NOT NULL
      );

      CREATE TABLE IF NOT EXISTS provider_session_keys (
        account_id TEXT NOT NULL REFERENCES channel_accounts(id) ON DELETE CASCADE,
        key_type TEXT NOT NULL,
        key_id TEXT NOT NULL,
        cipher_text TEXT NOT NULL,
        updated_at TIMESTAMPTZ NOT NULL,
        PRIMARY KEY (account_id, key_type, key_id)
      );

      CREATE TABLE IF NOT EXISTS integration_preferences (
        id TEXT PRIMARY KEY,
        strategy TEXT NOT NULL,
        default_provider TEXT NOT NULL,
        updated_at TIMESTAMPTZ NOT NULL
      );
      INSERT INTO integration_preferences (id, strategy, default_provider, updated_at)
      VALUES ('default', 'free_first', 'whatsapp_web', CURRENT_TIMESTAMP)
      ON CONFLICT (id) DO NOTHING;

      CREATE TABLE IF NOT EXISTS meta_app_configs (
        id TEXT PRIMARY KEY,
        name TEXT NOT NULL,
        app_id TEXT NOT NULL UNIQUE,
        app_secret_cipher TEXT NOT NULL,
        app_secret_mask TEXT NOT NULL,
        verify_token_digest TEXT NOT NULL,
        verify_token_mask TEXT NOT NULL,
        webhook_key TEXT NOT NULL UNIQUE,
        created_at TIMESTAMPTZ NOT NULL,
        updated_at TIMESTAMPTZ NOT NULL
      );

      CREATE TABLE IF NOT EXISTS meta_account_credentials (
        account_id TEXT PRIMARY KEY REFERENCES channel_accounts(id) ON DELETE CASCADE,
        app_config_id TEXT NOT NULL REFERENCES meta_app_configs(id),
        waba_id TEXT NOT NULL,
        phone_number_id TEXT NOT NULL UNIQUE,
        access_token_cipher TEXT NOT NULL,
        access_token_mask TEXT NOT NULL,
        graph_api_version TEXT NOT NULL,
        display_phone_number TEXT,
        verified_name TEXT,
        quality_rating TEXT,
        sending_enabled INTEGER NOT NULL DEFAULT 0,
        last_verified_at TIMESTAMPTZ,
        last_webhook_at TIMESTAMPTZ,
        last_error TEXT,
        created_at TIMESTAMPTZ NOT NULL,
        updated_at TIMESTAMPTZ NOT NULL
      );
      CREATE INDEX IF NOT EXISTS meta_account_credentials_app_idx ON meta_account_credentials (app_config_id);

      CREATE TABLE IF NOT EXISTS contacts (
        id TEXT PRIMARY KEY,
        account_id TEXT NOT NULL REFERENCES channel_accounts(id) ON DELETE CASCADE,
        provider_contact_id TEXT NOT NULL,
        display_name TEXT NOT NULL,
        phone TEXT NOT NULL,
        avatar_url TEXT,
        source TEXT NOT NULL,
        origin TEXT NOT NULL DEFAULT 'whatsapp_sync',
        last_seen_at TIMESTAMPTZ,
        created_at TIMESTAMPTZ NOT NULL,
        updated_at TIMESTAMPTZ NOT NULL,
        UNIQUE (account_id, provider_contact_id)
      );
      ALTER TABLE contacts ADD COLUMN IF NOT EXISTS origin TEXT NOT NULL DEFAULT 'whatsapp_sync';
      CREATE UNIQUE INDEX IF NOT EXISTS contacts_account_phone_unique ON contacts (account_id, phone);
      CREATE INDEX IF NOT EXISTS contacts_account_phone_idx ON contacts (account_id, phone);
      DELETE FROM contacts WHERE provider_contact_id = '0@s.whatsapp.net' AND phone = '+0';

      CREATE TABLE IF NOT EXISTS conversations (
        id TEXT PRIMARY KEY,
        account_id TEXT NOT NULL REFERENCES channel_accounts(id) ON DELETE CASCADE,
        contact_id TEXT NOT NULL REFERENCES contacts(id) ON DELETE CASCADE,
        provider_conversation_id TEXT NOT NULL,
        unread_count INTEGER NOT NULL DEFAULT 0,
        last_message_at TIMESTAMPTZ,
        created_at TIMESTAMPTZ NOT NULL,
        updated_at TIMESTAMPTZ NOT NULL,
        UNIQUE (account_id, provider_conversation_id)
      );
      CREATE INDEX IF NOT EXISTS conversations_account_last_idx
        ON conversations (account_id, last_message_at DESC);

      CREATE TABLE IF NOT EXISTS messages (
        id TEXT PRIMARY KEY,
        account_id TEXT NOT NULL REFERENCES channel_accounts(id) ON DELETE CASCADE,
        conversation_id TEXT NOT NULL REFERENCES conversations(id) ON DELETE CASCADE,
        provider_message_id TEXT,
        client_message_id TEXT,
        direction TEXT NOT NULL,
        message_type TEXT NOT NULL,
        body TEXT NOT NULL,
        status TEXT NOT NULL,
        source_language TEXT,
        occurred_at TIMESTAMPTZ NOT NULL,
        created_at TIMESTAMPTZ NOT NULL
      );
      CREATE UNIQUE INDEX IF NOT EXISTS messages_provider_unique
        ON messages (account_id, provider_message_id) WHERE provider_message_id IS NOT NULL;
      CREATE UNIQUE INDEX IF NOT EXISTS messages_client_unique
        ON messages (account_id, client_message_id) WHERE client_message_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS messages_conversation_time_idx ON messages (conversation_id, occurred_at);

      CREATE TABLE IF NOT EXISTS ai_provider_profiles (
        id TEXT PRIMARY KEY,
        name TEXT NOT NULL,
        kind TEXT NOT NULL,
        base_url TEXT,
        api_key_cipher TEXT,
        api_key_mask TEXT,
        model TEXT NOT NULL,
        enabled INTEGER NOT NULL DEFAULT 1,
        last_test_status TEXT NOT NULL DEFAULT 'untested',
        last_test_error TEXT,
        created_at TIMESTAMPTZ NOT NULL,
        updated_at TIMESTAMPTZ NOT NULL
      );

      CREATE TABLE IF NOT EXISTS translation_preferences (
        id TEXT PRIMARY KEY,
        auto_translate INTEGER NOT NULL DEFAULT 0,
        target_language TEXT NOT NULL DEFAULT 'zh-CN',
        provider_id TEXT REFERENCES ai_provider_profiles(id),
        crm_auto_create INTEGER NOT NULL DEFAULT 0,
        updated_at TIMESTAMPTZ NOT NULL
      );

      CREATE TABLE IF NOT EXISTS translations (
        id TEXT PRIMARY KEY,
        message_id TEXT NOT NULL REFERENCES messages(id) ON DELETE CASCADE,
        source_language TEXT,
        target_language TEXT NOT NULL,
        profile_id TEXT NOT NULL REFERENCES ai_provider_profiles(id),
        model TEXT NOT NULL,
        trigger_type TEXT NOT NULL,
        status TEXT NOT NULL,
        translated_text TEXT,
        error TEXT,
        prompt_version TEXT NOT NULL,
        token_usage INTEGER NOT NULL DEFAULT 0,
        created_at TIMESTAMPTZ NOT NULL,
        updated_at TIMESTAMPTZ NOT NULL,
        UNIQUE (message_id, target_language, profile_id, prompt_version)
      );

      CREATE TABLE IF NOT EXISTS routing_rules (
        id TEXT PRIMARY KEY,
        name TEXT NOT NULL,
        lead_type TEXT NOT NULL DEFAULT '',
        region TEXT NOT NULL DEFAULT '',
        preferred_account_id TEXT NOT NULL REFERENCES channel_accounts(id),
        fallback_account_id TEXT REFERENCES channel_accounts(id),
        priority INTEGER NOT NULL DEFAULT 100,
        enabled INTEGER NOT NULL DEFAULT 1,
        created_at TIMESTAMPTZ NOT NULL,
        updated_at TIMESTAMPTZ NOT NULL
      );

      CREATE TABLE IF NOT EXISTS crm_contacts (
        id TEXT PRIMARY KEY,
        phone TEXT NOT NULL UNIQUE,
        name TEXT NOT NULL,
        source TEXT NOT NULL,
        source_contact_id TEXT NOT NULL,
        created_at TIMESTAMPTZ NOT NULL
      );

      CREATE TABLE IF NOT EXISTS audit_logs (
        id TEXT PRIMARY KEY,
        action TEXT NOT NULL,
        target_type TEXT NOT NULL,
        target_id TEXT NOT NULL,
        result TEXT NOT NULL,
        details_json TEXT NOT NULL DEFAULT '{}',
        created_at TIMESTAMPTZ NOT NULL
      );`,
  },
  {
    version: 2,
    name: 'optional_translation_provider',
    sql: `
      ALTER TABLE translation_preferences ALTER COLUMN provider_id DROP NOT NULL;
      ALTER TABLE translation_preferences ALTER COLUMN auto_translate SET DEFAULT 0;
      INSERT INTO translation_preferences
        (id, auto_translate, target_language, provider_id, crm_auto_create, updated_at)
      VALUES ('default', 0, 'zh-CN', NULL, 0, CURRENT_TIMESTAMP)
      ON CONFLICT (id) DO NOTHING;`,
  },
  {
    version: 3,
    name: 'message_media_and_retention',
    sql: `
      ALTER TABLE messages ADD COLUMN IF NOT EXISTS media_file_name TEXT;
      ALTER TABLE messages ADD COLUMN IF NOT EXISTS media_mime_type TEXT;
      ALTER TABLE messages ADD COLUMN IF NOT EXISTS media_size_bytes BIGINT;
      ALTER TABLE messages ADD COLUMN IF NOT EXISTS media_storage_key TEXT;
      ALTER TABLE messages ADD COLUMN IF NOT EXISTS media_expires_at TIMESTAMPTZ;
      ALTER TABLE messages ADD COLUMN IF NOT EXISTS revoked_at TIMESTAMPTZ;
      CREATE INDEX IF NOT EXISTS messages_media_expiry_idx
        ON messages (media_expires_at) WHERE media_storage_key IS NOT NULL;

      CREATE TABLE IF NOT EXISTS media_retention_settings (
        id TEXT PRIMARY KEY,
        mode TEXT NOT NULL,
        retention_days INTEGER NOT NULL,
        updated_at TIMESTAMPTZ NOT NULL
      );
      INSERT INTO media_retention_settings (id, mode, retention_days, updated_at)
      VALUES ('default', 'immediate', 0, CURRENT_TIMESTAMP)
      ON CONFLICT (id) DO NOTHING;`,
  },
  {
    version: 4,
    name: 'personal_account_ownership',
    sql: `
      ALTER TABLE channel_accounts ADD COLUMN IF NOT EXISTS owner_user_id TEXT;
      CREATE INDEX IF NOT EXISTS channel_accounts_owner_idx ON channel_accounts (owner_user_id);`,
  },
  {
    version: 5,
    name: 'personal_whatsapp_configuration_ownership',
    sql: `
      ALTER TABLE ai_provider_profiles ADD COLUMN IF NOT EXISTS owner_user_id TEXT;
      ALTER TABLE meta_app_configs ADD COLUMN IF NOT EXISTS owner_user_id TEXT;
      ALTER TABLE routing_rules ADD COLUMN IF NOT EXISTS owner_user_id TEXT;
      CREATE INDEX IF NOT EXISTS ai_provider_profiles_owner_idx ON ai_provider_profiles (owner_user_id);
      CREATE INDEX IF NOT EXISTS meta_app_configs_owner_idx ON meta_app_configs (owner_user_id);
      CREATE INDEX IF NOT EXISTS routing_rules_owner_idx ON routing_rules (owner_user_id);`,
  },
  {
    version: 6,
    name: 'durable_meta_webhook_inbox',
    sql: `
      CREATE TABLE IF NOT EXISTS meta_webhook_events (
        id TEXT PRIMARY KEY,
        app_config_id TEXT NOT NULL REFERENCES meta_app_configs(id) ON DELETE CASCADE,
        event_hash TEXT NOT NULL,
        payload_cipher TEXT NOT NULL,
        status TEXT NOT NULL CHECK (status IN ('pending', 'processing', 'processed', 'failed')),
        attempts INTEGER NOT NULL DEFAULT 0,
        last_error TEXT,
        received_at TIMESTAMPTZ NOT NULL,
        processing_started_at TIMESTAMPTZ,
        processed_at TIMESTAMPTZ,
        updated_at TIMESTAMPTZ NOT NULL,
        UNIQUE (app_config_id, event_hash)
      );
      CREATE INDEX IF NOT EXISTS meta_webhook_events_recovery_idx ON meta_webhook_events (status, received_at);`,
  },
];
