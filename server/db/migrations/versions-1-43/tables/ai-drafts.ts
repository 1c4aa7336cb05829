/** Summaries of older messages, the draft state of each conversation, and every run that wrote a draft. */
export const aiDraftSchema = `CREATE TABLE IF NOT EXISTS conversation_ai_summaries (
  id VARCHAR(36) PRIMARY KEY,
  owner_user_id VARCHAR(191) NOT NULL,
  conversation_id VARCHAR(36) NOT NULL,
  up_to_message_id VARCHAR(36) NOT NULL,
  up_to_occurred_at VARCHAR(32) NOT NULL,
  summary TEXT NOT NULL,
  message_count INTEGER NOT NULL,
  created_at VARCHAR(32) NOT NULL
);
CREATE TABLE IF NOT EXISTS conversation_ai_state (
  owner_user_id VARCHAR(191) NOT NULL,
  conversation_id VARCHAR(36) NOT NULL,
  language VARCHAR(16),
  bilingual INTEGER NOT NULL DEFAULT 0,
  active_run_id VARCHAR(36),
  latest_run_id VARCHAR(36),
  result_json TEXT,
  last_attempt_at VARCHAR(32),
  updated_at VARCHAR(32) NOT NULL,
  PRIMARY KEY (owner_user_id, conversation_id)
);
CREATE TABLE IF NOT EXISTS conversation_ai_generations (
  id VARCHAR(36) PRIMARY KEY,
  owner_user_id VARCHAR(191) NOT NULL,
  conversation_id VARCHAR(36) NOT NULL,
  trigger_type VARCHAR(16) NOT NULL,
  status VARCHAR(16) NOT NULL,
  created_at VARCHAR(32) NOT NULL,
  completed_at VARCHAR(32),
  elapsed_ms INTEGER NOT NULL DEFAULT 0,
  prompt_tokens INTEGER NOT NULL DEFAULT 0,
  completion_tokens INTEGER NOT NULL DEFAULT 0,
  inserted_at VARCHAR(32),
  error_message VARCHAR(300)
);`;

/**
 * Indexes kept as data, apart from the table definitions. Column order matters: with owner and
 * conversation fixed, the entries lie in order of `created_at`, so the newest summary or run of
 * one conversation is found without a sort. The index with `created_at` straight after the owner
 * serves a time range over all conversations of that owner. `conversation_ai_state` has no entry
 * here, because its primary key already begins with owner and conversation. The times are text, so
 * they sort by time only while all writers use one fixed format.
 */
export const aiDraftIndexes = [
  {
    table: 'conversation_ai_summaries',
    name: 'ai_summaries_owner_conv_idx',
    columns: 'owner_user_id,conversation_id,created_at',
  },
  {
    table: 'conversation_ai_generations',
    name: 'ai_generations_owner_time_idx',
    columns: 'owner_user_id,created_at,status',
  },
  {
    table: 'conversation_ai_generations',
    name: 'ai_generations_owner_conv_idx',
    columns: 'owner_user_id,conversation_id,created_at',
  },
];
