/**
 * The MySQL tables of versions 1 to 6. Short texts are VARCHAR, because MySQL can neither index
 * a TEXT column whole nor give it a default.
 */

export const initialStatements = `
CREATE TABLE IF NOT EXISTS channel_accounts (
  id VARCHAR(191) NOT NULL PRIMARY KEY,
  name VARCHAR(255) NOT NULL,
  provider VARCHAR(32) NOT NULL,
  phone VARCHAR(64) NULL,
  avatar_url TEXT NULL,
  status VARCHAR(32) NOT NULL,
  purpose_label VARCHAR(255) NOT NULL DEFAULT '',
  lead_types_json TEXT NOT NULL,
  region VARCHAR(191) NOT NULL DEFAULT '',
  priority INT NOT NULL DEFAULT 100,
  risk_accepted TINYINT NOT NULL DEFAULT 0,
  last_connected_at DATETIME(3) NULL,
  last_event_at DATETIME(3) NULL,
  last_error TEXT NULL,
  qr_data_url LONGTEXT NULL,
  created_at DATETIME(3) NOT NULL,
  updated_at DATETIME(3) NOT NULL
);
CREATE TABLE IF NOT EXISTS provider_session_keys (
  account_id VARCHAR(191) NOT NULL,
  key_type VARCHAR(191) NOT NULL,
  key_id VARCHAR(191) NOT NULL,
  cipher_text LONGTEXT NOT NULL,
  updated_at DATETIME(3) NOT NULL,
  PRIMARY KEY (account_id, key_type, key_id),
  CONSTRAINT communication_fk_session_account
    FOREIGN KEY (account_id) REFERENCES channel_accounts (id) ON DELETE CASCADE
);
CREATE TABLE IF NOT EXISTS integration_preferences (
  id VARCHAR(191) NOT NULL PRIMARY KEY,
  strategy VARCHAR(32) NOT NULL,
  default_provider VARCHAR(32) NOT NULL,
  updated_at DATETIME(3) NOT NULL
);
CREATE TABLE IF NOT EXISTS meta_app_configs (
  id VARCHAR(191) NOT NULL PRIMARY KEY,
  name VARCHAR(255) NOT NULL,
  app_id VARCHAR(191) NOT NULL,
  app_secret_cipher LONGTEXT NOT NULL,
  app_secret_mask VARCHAR(255) NOT NULL,
  verify_token_digest VARCHAR(255) NOT NULL,
  verify_token_mask VARCHAR(255) NOT NULL,
  webhook_key VARCHAR(191) NOT NULL,
  created_at DATETIME(3) NOT NULL,
  updated_at DATETIME(3) NOT NULL,
  UNIQUE KEY meta_app_configs_app_unique (app_id),
  UNIQUE KEY meta_app_configs_webhook_unique (webhook_key)
);
CREATE TABLE IF NOT EXISTS meta_account_credentials (
  account_id VARCHAR(191) NOT NULL PRIMARY KEY,
  app_config_id VARCHAR(191) NOT NULL,
  waba_id VARCHAR(191) NOT NULL,
  phone_number_id VARCHAR(191) NOT NULL,
  access_token_cipher LONGTEXT NOT NULL,
  access_token_mask VARCHAR(255) NOT NULL,
  graph_api_version VARCHAR(32) NOT NULL,
  display_phone_number VARCHAR(64) NULL,
  verified_name VARCHAR(255) NULL,
  quality_rating VARCHAR(64) NULL,
  sending_enabled TINYINT NOT NULL DEFAULT 0,
  last_verified_at DATETIME(3) NULL,
  last_webhook_at DATETIME(3) NULL,
  last_error TEXT NULL,
  created_at DATETIME(3) NOT NULL,
  updated_at DATETIME(3) NOT NULL,
  UNIQUE KEY meta_account_phone_number_unique (phone_number_id),
  KEY meta_account_credentials_app_idx (app_config_id),
  CONSTRAINT communication_fk_meta_account
    FOREIGN KEY (account_id) REFERENCES channel_accounts (id) ON DELETE CASCADE,
  CONSTRAINT communication_fk_meta_app
    FOREIGN KEY (app_config_id) REFERENCES meta_app_configs (id)
);
CREATE TABLE IF NOT EXISTS contacts (
  id VARCHAR(191) NOT NULL PRIMARY KEY,
  account_id VARCHAR(191) NOT NULL,
  provider_contact_id VARCHAR(512) NOT NULL,
  display_name VARCHAR(255) NOT NULL,
  phone VARCHAR(64) NOT NULL,
  avatar_url TEXT NULL,
  source VARCHAR(32) NOT NULL,
  origin VARCHAR(32) NOT NULL DEFAULT 'whatsapp_sync',
  last_seen_at DATETIME(3) NULL,
  created_at DATETIME(3) NOT NULL,
  updated_at DATETIME(3) NOT NULL,
  UNIQUE KEY contacts_account_provider_unique (account_id, provider_contact_id),
  UNIQUE KEY contacts_account_phone_unique (account_id, phone),
  KEY contacts_account_phone_idx (account_id, phone),
  CONSTRAINT communication_fk_contact_account
    FOREIGN KEY (account_id) REFERENCES channel_accounts (id) ON DELETE CASCADE
);
CREATE TABLE IF NOT EXISTS conversations (
  id VARCHAR(191) NOT NULL PRIMARY KEY,
  account_id VARCHAR(191) NOT NULL,
  contact_id VARCHAR(191) NOT NULL,
  provider_conversation_id VARCHAR(512) NOT NULL,
  unread_count INT NOT NULL DEFAULT 0,
  last_message_at DATETIME(3) NULL,
  created_at DATETIME(3) NOT NULL,
  updated_at DATETIME(3) NOT NULL,
  UNIQUE KEY conversations_account_provider_unique (account_id, provider_conversation_id),
  KEY conversations_account_last_idx (account_id, last_message_at DESC),
  CONSTRAINT communication_fk_conversation_account
    FOREIGN KEY (account_id) REFERENCES channel_accounts (id) ON DELETE CASCADE,
  CONSTRAINT communication_fk_conversation_contact
    FOREIGN KEY (contact_id) REFERENCES contacts (id) ON DELETE CASCADE
);
CREATE TABLE IF NOT EXISTS messages (
  id VARCHAR(191) NOT NULL PRIMARY KEY,
  account_id VARCHAR(191) NOT NULL,
  conversation_id VARCHAR(191) NOT NULL,
  provider_message_id VARCHAR(512) NULL,
  client_message_id VARCHAR(191) NULL,
  direction VARCHAR(16) NOT NULL,
  message_type VARCHAR(32) NOT NULL,
  body LONGTEXT NOT NULL,
  status VARCHAR(32) NOT NULL,
  source_language VARCHAR(32) NULL,
  occurred_at DATETIME(3) NOT NULL,
  created_at DATETIME(3) NOT NULL,
  UNIQUE KEY messages_provider_unique (account_id, provider_message_id),
  UNIQUE KEY messages_client_unique (account_id, client_message_id),
  KEY messages_conversation_time_idx (conversation_id, occurred_at),
  CONSTRAINT communication_fk_message_account
    FOREIGN KEY (account_id) REFERENCES channel_accounts (id) ON DELETE CASCADE,
  CONSTRAINT communication_fk_message_conversation
    FOREIGN KEY (conversation_id) REFERENCES conversations (id) ON DELETE CASCADE
);
CREATE TABLE IF NOT EXISTS ai_provider_profiles (
  id VARCHAR(191) NOT NULL PRIMARY KEY,
  name VARCHAR(255) NOT NULL,
  kind VARCHAR(32) NOT NULL,
  base_url TEXT NULL,
  api_key_cipher LONGTEXT NULL,
  api_key_mask VARCHAR(255) NULL,
  model VARCHAR(255) NOT NULL,
  enabled TINYINT NOT NULL DEFAULT 1,
  last_test_status VARCHAR(32) NOT NULL DEFAULT 'untested',
  last_test_error TEXT NULL,
  created_at DATETIME(3) NOT NULL,
  updated_at DATETIME(3) NOT NULL
);
CREATE TABLE IF NOT EXISTS translation_preferences (
  id VARCHAR(191) NOT NULL PRIMARY KEY,
  auto_translate TINYINT NOT NULL DEFAULT 0,
  target_language VARCHAR(32) NOT NULL DEFAULT 'zh-CN',
  provider_id VARCHAR(191) NULL,
  crm_auto_create TINYINT NOT NULL DEFAULT 0,
  updated_at DATETIME(3) NOT NULL,
  CONSTRAINT communication_fk_translation_pref_provider
    FOREIGN KEY (provider_id) REFERENCES ai_provider_profiles (id)
);
CREATE TABLE IF NOT EXISTS translations (
  id VARCHAR(191) NOT NULL PRIMARY KEY,
  message_id VARCHAR(191) NOT NULL,
  source_language VARCHAR(32) NULL,
  target_language VARCHAR(32) NOT NULL,
  profile_id VARCHAR(191) NOT NULL,
  model VARCHAR(255) NOT NULL,
  trigger_type VARCHAR(32) NOT NULL,
  status VARCHAR(32) NOT NULL,
  translated_text LONGTEXT NULL,
  error TEXT NULL,
  prompt_version VARCHAR(64) NOT NULL,
  token_usage INT NOT NULL DEFAULT 0,
  created_at DATETIME(3) NOT NULL,
  updated_at DATETIME(3) NOT NULL,
  UNIQUE KEY translations_identity_unique (message_id, target_language, profile_id, prompt_version),
  CONSTRAINT communication_fk_translation_message
    FOREIGN KEY (message_id) REFERENCES messages (id) ON DELETE CASCADE,
  CONSTRAINT communication_fk_translation_profile
    FOREIGN KEY (profile_id) REFERENCES ai_provider_profiles (id)
);
CREATE TABLE IF NOT EXISTS routing_rules (
  id VARCHAR(191) NOT NULL PRIMARY KEY,
  name VARCHAR(255) NOT NULL,
  lead_type VARCHAR(191) NOT NULL DEFAULT '',
  region VARCHAR(191) NOT NULL DEFAULT '',
  preferred_account_id VARCHAR(191) NOT NULL,
  fallback_account_id VARCHAR(191) NULL,
  priority INT NOT NULL DEFAULT 100,
  enabled TINYINT NOT NULL DEFAULT 1,
  created_at DATETIME(3) NOT NULL,
  updated_at DATETIME(3) NOT NULL,
  CONSTRAINT communication_fk_routing_preferred
    FOREIGN KEY (preferred_account_id) REFERENCES channel_accounts (id),
  CONSTRAINT communication_fk_routing_fallback
    FOREIGN KEY (fallback_account_id) REFERENCES channel_accounts (id)
);
CREATE TABLE IF NOT EXISTS crm_contacts (
  id VARCHAR(191) NOT NULL PRIMARY KEY,
  phone VARCHAR(64) NOT NULL,
  name VARCHAR(255) NOT NULL,
  source VARCHAR(32) NOT NULL,
  source_contact_id VARCHAR(191) NOT NULL,
  created_at DATETIME(3) NOT NULL,
  UNIQUE KEY crm_contacts_phone_unique (phone)
);
CREATE TABLE IF NOT EXISTS audit_logs (
  id VARCHAR(191) NOT NULL PRIMARY KEY,
  action VARCHAR(191) NOT NULL,
  target_type VARCHAR(64) NOT NULL,
  target_id VARCHAR(191) NOT NULL,
  result VARCHAR(32) NOT NULL,
  details_json LONGTEXT NOT NULL,
  created_at DATETIME(3) NOT NULL,
  KEY audit_logs_created_idx (created_at)
)`;

/**
 * Stands apart from the statements above because version 3 creates it, while those run in version
 * 1. Neither `mode` nor `retention_days` has a default, so an insert has to name both; version 3
 * does so with 'immediate' and 0. The table has no owner column, and only the primary key limits
 * the rows. As a single statement it needs no semicolon; the longer texts put one between
 * statements and none after the last.
 */
export const mediaRetentionTable = `
CREATE TABLE IF NOT EXISTS media_retention_settings (
  id VARCHAR(191) NOT NULL PRIMARY KEY,
  mode VARCHAR(32) NOT NULL,
  retention_days INT NOT NULL,
  updated_at DATETIME(3) NOT NULL
)`;

/**
 * An event is identified by its app and its hash together: a second insert of the same hash under
 * the same app breaks the unique key, while the same hash under two apps makes two rows. The
 * recovery index starts with `status`, so it serves a search for one status in order of arrival,
 * but not one by time alone. `meta_app_configs` from version 1 must exist first. Deleting an app
 * configuration takes its events along, whereas account credentials that refer to it block the
 * deletion, because their foreign key has no cascade.
 */
export const metaWebhookTable = `
CREATE TABLE IF NOT EXISTS meta_webhook_events (
  id VARCHAR(191) NOT NULL PRIMARY KEY,
  app_config_id VARCHAR(191) NOT NULL,
  event_hash CHAR(64) NOT NULL,
  payload_cipher LONGTEXT NOT NULL,
  status VARCHAR(32) NOT NULL,
  attempts INT NOT NULL DEFAULT 0,
  last_error TEXT NULL,
  received_at DATETIME(3) NOT NULL,
  processing_started_at DATETIME(3) NULL,
  processed_at DATETIME(3) NULL,
  updated_at DATETIME(3) NOT NULL,
  UNIQUE KEY meta_webhook_events_identity_unique (app_config_id, event_hash),
  KEY meta_webhook_events_recovery_idx (status, received_at),
  CONSTRAINT communication_fk_meta_webhook_app
    FOREIGN KEY (app_config_id) REFERENCES meta_app_configs (id) ON DELETE CASCADE
)`;
