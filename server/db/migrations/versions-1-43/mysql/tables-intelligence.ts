/** The MySQL tables of versions 7 to 20: analyses, the automation rhythm, training and auto-chat. */

export const analysisTables = `
CREATE TABLE IF NOT EXISTS conversation_analyses (
  id VARCHAR(191) NOT NULL PRIMARY KEY,
  conversation_id VARCHAR(191) NOT NULL,
  account_id VARCHAR(191) NOT NULL,
  status VARCHAR(32) NOT NULL,
  summary TEXT NOT NULL,
  key_points_json LONGTEXT NOT NULL,
  traits_json LONGTEXT NOT NULL,
  buying_intent VARCHAR(16) NOT NULL,
  risk_level VARCHAR(16) NOT NULL,
  next_action VARCHAR(512) NOT NULL,
  source_message_count INT NOT NULL DEFAULT 0,
  error TEXT NULL,
  generated_at DATETIME(3) NOT NULL,
  updated_at DATETIME(3) NOT NULL,
  UNIQUE KEY conversation_analyses_conversation_unique (conversation_id),
  KEY conversation_analyses_account_idx (account_id, updated_at),
  CONSTRAINT communication_fk_analysis_conversation
    FOREIGN KEY (conversation_id) REFERENCES conversations (id) ON DELETE CASCADE,
  CONSTRAINT communication_fk_analysis_account
    FOREIGN KEY (account_id) REFERENCES channel_accounts (id) ON DELETE CASCADE
);
CREATE TABLE IF NOT EXISTS conversation_followups (
  id VARCHAR(191) NOT NULL PRIMARY KEY,
  conversation_id VARCHAR(191) NOT NULL,
  analysis_id VARCHAR(191) NOT NULL,
  source_key VARCHAR(191) NOT NULL,
  title VARCHAR(255) NOT NULL,
  reason TEXT NOT NULL,
  priority VARCHAR(16) NOT NULL,
  due_at DATETIME(3) NOT NULL,
  status VARCHAR(32) NOT NULL,
  evidence_message_ids_json LONGTEXT NOT NULL,
  created_at DATETIME(3) NOT NULL,
  updated_at DATETIME(3) NOT NULL,
  UNIQUE KEY conversation_followups_identity_unique (conversation_id, source_key),
  KEY conversation_followups_status_idx (status, due_at),
  CONSTRAINT communication_fk_followup_conversation
    FOREIGN KEY (conversation_id) REFERENCES conversations (id) ON DELETE CASCADE,
  CONSTRAINT communication_fk_followup_analysis
    FOREIGN KEY (analysis_id) REFERENCES conversation_analyses (id) ON DELETE CASCADE
)`;

/**
 * MySQL lets a unique key hold many NULLs, so `automation_settings_owner_unique` limits real
 * owners to one row each but not rows without an owner; for those only the primary key counts.
 * `last_run_summary` has no default and must be given on insert. A delivery is unique by owner,
 * follow-up, day and type: the same follow-up can be recorded again on 2 March after 1 March, but
 * not twice on 1 March with the same type. `followup_id` has no foreign key, so deliveries outlast
 * a deleted follow-up. Version 12 adds the columns for status and retries.
 */
export const automationTables = `
CREATE TABLE IF NOT EXISTS automation_settings (
  id VARCHAR(191) NOT NULL PRIMARY KEY,
  analysis_interval_hours INT NOT NULL DEFAULT 6,
  daily_todo_hour INT NOT NULL DEFAULT 9,
  daily_todo_minute INT NOT NULL DEFAULT 0,
  timezone VARCHAR(64) NOT NULL DEFAULT 'Asia/Shanghai',
  enabled TINYINT NOT NULL DEFAULT 1,
  last_analysis_at DATETIME(3) NULL,
  next_analysis_at DATETIME(3) NULL,
  last_daily_todo_at DATETIME(3) NULL,
  next_daily_todo_at DATETIME(3) NULL,
  last_run_status VARCHAR(16) NOT NULL DEFAULT 'idle',
  last_run_summary TEXT NOT NULL,
  updated_at DATETIME(3) NOT NULL,
  owner_user_id VARCHAR(191) NULL,
  UNIQUE KEY automation_settings_owner_unique (owner_user_id)
);
CREATE TABLE IF NOT EXISTS automation_deliveries (
  id VARCHAR(191) NOT NULL PRIMARY KEY,
  owner_user_id VARCHAR(191) NOT NULL,
  followup_id VARCHAR(191) NOT NULL,
  run_date DATE NOT NULL,
  delivery_type VARCHAR(32) NOT NULL,
  created_at DATETIME(3) NOT NULL,
  UNIQUE KEY automation_delivery_unique (owner_user_id, followup_id, run_date, delivery_type),
  KEY automation_delivery_date_idx (owner_user_id, run_date)
)`;

/**
 * Every counter starts at 0, so a run can be inserted with just its id, trigger, status, start and
 * update time, and be filled in as it goes on; `finished_at` stays NULL until it is set. No unique
 * key limits an owner to one run, so the history can grow and two runs may overlap as far as the
 * database is concerned. The index leads with the owner and then the start, which fits reading one
 * owner's runs by time.
 */
export const automationRunTable = `
CREATE TABLE IF NOT EXISTS automation_runs (
  id VARCHAR(191) NOT NULL PRIMARY KEY,
  owner_user_id VARCHAR(191) NULL,
  trigger_type VARCHAR(16) NOT NULL,
  status VARCHAR(16) NOT NULL,
  total_conversations INT NOT NULL DEFAULT 0,
  processed_conversations INT NOT NULL DEFAULT 0,
  analysis_updated INT NOT NULL DEFAULT 0,
  todos_created INT NOT NULL DEFAULT 0,
  notifications_sent INT NOT NULL DEFAULT 0,
  skipped INT NOT NULL DEFAULT 0,
  current_conversation VARCHAR(255) NULL,
  error TEXT NULL,
  started_at DATETIME(3) NOT NULL,
  finished_at DATETIME(3) NULL,
  updated_at DATETIME(3) NOT NULL,
  KEY automation_runs_owner_started_idx (owner_user_id, started_at)
)`;

/**
 * A conversation holds one verdict for each trait key, whoever gave it: `actor_user_id` is not
 * part of the unique key, so a second user's verdict on the same trait collides with the first and
 * has to update that row. The foreign key goes to the conversation and not to its analysis, so the
 * feedback remains when an analysis row is deleted and goes only with the conversation.
 */
export const traitFeedbackTable = `
CREATE TABLE IF NOT EXISTS conversation_trait_feedback (
  id VARCHAR(191) NOT NULL PRIMARY KEY,
  conversation_id VARCHAR(191) NOT NULL,
  trait_key VARCHAR(191) NOT NULL,
  trait_label VARCHAR(255) NOT NULL,
  verdict VARCHAR(16) NOT NULL,
  correction_text TEXT NULL,
  actor_user_id VARCHAR(191) NOT NULL,
  created_at DATETIME(3) NOT NULL,
  updated_at DATETIME(3) NOT NULL,
  UNIQUE KEY conversation_trait_feedback_unique (conversation_id, trait_key),
  KEY conversation_trait_feedback_conversation_idx (conversation_id, updated_at),
  CONSTRAINT communication_fk_trait_feedback_conversation
    FOREIGN KEY (conversation_id) REFERENCES conversations (id) ON DELETE CASCADE
)`;

// Forty examples in Chinese take up to 144 KB, and TEXT holds 64 KB: what a profile learned is LONGTEXT.
export const trainingTables = `
CREATE TABLE IF NOT EXISTS training_profiles (
  id VARCHAR(191) NOT NULL PRIMARY KEY,
  owner_user_id VARCHAR(191) NOT NULL,
  account_id VARCHAR(191) NULL,
  name VARCHAR(255) NOT NULL,
  status VARCHAR(16) NOT NULL DEFAULT 'ready',
  engine VARCHAR(16) NOT NULL DEFAULT 'rules',
  model VARCHAR(191) NULL,
  sample_count INT NOT NULL DEFAULT 0,
  exchange_count INT NOT NULL DEFAULT 0,
  conversation_count INT NOT NULL DEFAULT 0,
  message_count INT NOT NULL DEFAULT 0,
  languages_json TEXT NOT NULL,
  tone VARCHAR(255) NOT NULL DEFAULT '',
  summary LONGTEXT NOT NULL,
  guidelines_json LONGTEXT NOT NULL,
  signature_phrases_json LONGTEXT NOT NULL,
  guardrails_json LONGTEXT NOT NULL,
  examples_json LONGTEXT NOT NULL,
  source_from DATETIME(3) NULL,
  source_to DATETIME(3) NULL,
  error TEXT NULL,
  trained_at DATETIME(3) NOT NULL,
  created_at DATETIME(3) NOT NULL,
  updated_at DATETIME(3) NOT NULL,
  KEY training_profiles_owner_idx (owner_user_id, trained_at),
  CONSTRAINT communication_fk_training_account
    FOREIGN KEY (account_id) REFERENCES channel_accounts (id) ON DELETE CASCADE
);
CREATE TABLE IF NOT EXISTS auto_chat_settings (
  id VARCHAR(191) NOT NULL PRIMARY KEY,
  owner_user_id VARCHAR(191) NOT NULL,
  account_id VARCHAR(191) NOT NULL DEFAULT '',
  enabled TINYINT NOT NULL DEFAULT 0,
  mode VARCHAR(16) NOT NULL DEFAULT 'off',
  profile_id VARCHAR(191) NULL,
  provider_id VARCHAR(191) NULL,
  language VARCHAR(32) NOT NULL DEFAULT 'auto',
  tone VARCHAR(64) NOT NULL DEFAULT '',
  daily_limit INT NOT NULL DEFAULT 40,
  min_interval_minutes INT NOT NULL DEFAULT 5,
  active_hours_start INT NOT NULL DEFAULT 8,
  active_hours_end INT NOT NULL DEFAULT 22,
  timezone VARCHAR(64) NOT NULL DEFAULT 'Asia/Shanghai',
  escalate_keywords_json TEXT NOT NULL,
  guardrails_json TEXT NOT NULL,
  confidence_threshold DECIMAL(4,3) NOT NULL DEFAULT 0.600,
  last_run_at DATETIME(3) NULL,
  updated_at DATETIME(3) NOT NULL,
  UNIQUE KEY auto_chat_settings_owner_account_unique (owner_user_id, account_id)
);
CREATE TABLE IF NOT EXISTS auto_chat_drafts (
  id VARCHAR(191) NOT NULL PRIMARY KEY,
  owner_user_id VARCHAR(191) NOT NULL,
  account_id VARCHAR(191) NOT NULL,
  conversation_id VARCHAR(191) NOT NULL,
  inbound_message_id VARCHAR(191) NULL,
  inbound_body TEXT NOT NULL,
  body TEXT NOT NULL,
  edited TINYINT NOT NULL DEFAULT 0,
  status VARCHAR(16) NOT NULL DEFAULT 'pending',
  mode VARCHAR(16) NOT NULL DEFAULT 'draft',
  confidence DECIMAL(4,3) NOT NULL DEFAULT 0,
  reason VARCHAR(512) NOT NULL DEFAULT '',
  engine VARCHAR(16) NOT NULL DEFAULT 'rules',
  model VARCHAR(191) NULL,
  profile_id VARCHAR(191) NULL,
  message_id VARCHAR(191) NULL,
  error TEXT NULL,
  run_date DATE NOT NULL,
  created_at DATETIME(3) NOT NULL,
  sent_at DATETIME(3) NULL,
  updated_at DATETIME(3) NOT NULL,
  UNIQUE KEY auto_chat_drafts_inbound_unique (conversation_id, inbound_message_id),
  KEY auto_chat_drafts_owner_status_idx (owner_user_id, status, created_at),
  KEY auto_chat_drafts_daily_idx (owner_user_id, run_date, status),
  CONSTRAINT communication_fk_auto_chat_draft_conversation
    FOREIGN KEY (conversation_id) REFERENCES conversations (id) ON DELETE CASCADE
)`;

/**
 * An entry with a NULL `account_id` skips the foreign key check and belongs to no account; one
 * that names an account is deleted with it. The fingerprint index is not unique, so the database
 * accepts two entries of one owner with the same fingerprint, and refusing duplicates is left to
 * the code that writes. This is the shape of version 15 only: versions 16, 19, 20 and 21 add
 * further columns, so a column missing here may still exist in the finished table.
 */
export const trainingLibraryTable = `
CREATE TABLE IF NOT EXISTS training_library_entries (
  id VARCHAR(191) NOT NULL PRIMARY KEY,
  owner_user_id VARCHAR(191) NOT NULL,
  account_id VARCHAR(191) NULL,
  kind VARCHAR(16) NOT NULL DEFAULT 'qa',
  question TEXT NOT NULL,
  answer TEXT NOT NULL,
  tags_json TEXT NOT NULL,
  languages_json TEXT NOT NULL,
  priority INT NOT NULL DEFAULT 100,
  enabled TINYINT NOT NULL DEFAULT 1,
  source VARCHAR(16) NOT NULL DEFAULT 'manual',
  fingerprint VARCHAR(64) NOT NULL DEFAULT '',
  hit_count INT NOT NULL DEFAULT 0,
  created_at DATETIME(3) NOT NULL,
  updated_at DATETIME(3) NOT NULL,
  KEY training_library_owner_kind_idx (owner_user_id, kind, enabled),
  KEY training_library_fingerprint_idx (owner_user_id, fingerprint),
  CONSTRAINT communication_fk_training_library_account
    FOREIGN KEY (account_id) REFERENCES channel_accounts (id) ON DELETE CASCADE
)`;

/**
 * The runs table comes first because the items refer to it. An owner has one run per `run_date`,
 * and `trigger_type` is not part of that key: after a scheduled run, a run started in another way
 * on the same date cannot insert a second row. Within a run, each `conversation_key` appears once.
 * Deleting a run deletes its items, but customer, lead and activity ids carry no foreign key, so
 * an item stays when the record it names is gone. `summary` has no default in either table and
 * must be given.
 */
export const followupSyncTables = `
CREATE TABLE IF NOT EXISTS followup_sync_runs (
  id VARCHAR(191) NOT NULL PRIMARY KEY,
  owner_user_id VARCHAR(191) NOT NULL,
  run_date DATE NOT NULL,
  trigger_type VARCHAR(16) NOT NULL DEFAULT 'scheduled',
  status VARCHAR(16) NOT NULL DEFAULT 'running',
  timezone VARCHAR(64) NOT NULL DEFAULT 'Asia/Shanghai',
  conversations_scanned INT NOT NULL DEFAULT 0,
  message_count INT NOT NULL DEFAULT 0,
  customers_matched INT NOT NULL DEFAULT 0,
  activities_written INT NOT NULL DEFAULT 0,
  leads_created INT NOT NULL DEFAULT 0,
  leads_existing INT NOT NULL DEFAULT 0,
  skipped INT NOT NULL DEFAULT 0,
  ambiguous INT NOT NULL DEFAULT 0,
  engine VARCHAR(16) NOT NULL DEFAULT 'none',
  model VARCHAR(64) NULL,
  notification_sent TINYINT NOT NULL DEFAULT 0,
  error TEXT NULL,
  summary TEXT NOT NULL,
  started_at DATETIME(3) NOT NULL,
  finished_at DATETIME(3) NULL,
  updated_at DATETIME(3) NOT NULL,
  UNIQUE KEY followup_sync_runs_owner_date_unique (owner_user_id, run_date),
  KEY followup_sync_runs_owner_date_idx (owner_user_id, run_date)
);
CREATE TABLE IF NOT EXISTS followup_sync_items (
  id VARCHAR(191) NOT NULL PRIMARY KEY,
  run_id VARCHAR(191) NOT NULL,
  owner_user_id VARCHAR(191) NOT NULL,
  conversation_key VARCHAR(191) NOT NULL,
  contact_name VARCHAR(255) NOT NULL DEFAULT '',
  contact_phone VARCHAR(64) NOT NULL DEFAULT '',
  kind VARCHAR(16) NOT NULL DEFAULT 'skipped',
  status VARCHAR(16) NOT NULL DEFAULT 'skipped',
  customer_id VARCHAR(191) NULL,
  lead_id VARCHAR(191) NULL,
  activity_id VARCHAR(191) NULL,
  message_count INT NOT NULL DEFAULT 0,
  summary TEXT NOT NULL,
  error TEXT NULL,
  created_at DATETIME(3) NOT NULL,
  UNIQUE KEY followup_sync_items_run_conversation_unique (run_id, conversation_key),
  KEY followup_sync_items_run_idx (run_id, created_at),
  CONSTRAINT communication_fk_followup_sync_item_run
    FOREIGN KEY (run_id) REFERENCES followup_sync_runs (id) ON DELETE CASCADE
)`;

/**
 * The pair is the primary key, so an owner can subscribe to a knowledge base once, and a repeated
 * insert fails unless the writer handles the duplicate. With the owner first, the key also serves
 * a search for all subscriptions of one owner, but not one by `kb_id` alone. Neither column has a
 * foreign key, so the database does not remove subscriptions by itself.
 */
export const knowledgeBaseSubscriptionTable = `
CREATE TABLE IF NOT EXISTS training_kb_subscriptions (
  owner_user_id VARCHAR(191) NOT NULL,
  kb_id VARCHAR(191) NOT NULL,
  synced_at DATETIME(3) NOT NULL,
  PRIMARY KEY (owner_user_id, kb_id)
)`;
