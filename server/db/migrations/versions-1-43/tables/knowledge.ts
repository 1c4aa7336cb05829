import { columnTypes } from './column-types.ts';

/** An entry without an owner is shared by all; an owner who changes one gets a copy that names it as its base. */
export const knowledgeSchema = `CREATE TABLE IF NOT EXISTS knowledge_entries (
  id VARCHAR(36) PRIMARY KEY,
  owner_user_id VARCHAR(191),
  base_id VARCHAR(36),
  kind VARCHAR(16) NOT NULL,
  data_json TEXT NOT NULL,
  active INTEGER NOT NULL DEFAULT 1,
  favorite INTEGER NOT NULL DEFAULT 0,
  created_at VARCHAR(32) NOT NULL,
  updated_at VARCHAR(32) NOT NULL,
  UNIQUE (owner_user_id, base_id)
);
CREATE TABLE IF NOT EXISTS knowledge_owner_seeds (
  owner_user_id VARCHAR(191) PRIMARY KEY,
  version INTEGER NOT NULL,
  created_at VARCHAR(32) NOT NULL
);`;

export const knowledgeIndexes = [
  { name: 'knowledge_owner_kind_idx', columns: 'owner_user_id, kind, active' },
  { name: 'knowledge_owner_favorite_idx', columns: 'owner_user_id, favorite, updated_at' },
];

/** Conclusions taken from adopted drafts, and which entries a draft used. */
export function knowledgeCaptureSchema(mysql = false): string {
  const { longText } = columnTypes(mysql);
  return `CREATE TABLE IF NOT EXISTS knowledge_captures (
  id VARCHAR(36) PRIMARY KEY,
  owner_user_id VARCHAR(191) NOT NULL,
  entry_id VARCHAR(36) NOT NULL,
  data_json ${longText} NOT NULL,
  undone INTEGER NOT NULL DEFAULT 0,
  created_at VARCHAR(32) NOT NULL
);
CREATE TABLE IF NOT EXISTS knowledge_references (
  id VARCHAR(36) PRIMARY KEY,
  owner_user_id VARCHAR(191) NOT NULL,
  entry_id VARCHAR(36) NOT NULL,
  run_id VARCHAR(36) NOT NULL,
  created_at VARCHAR(32) NOT NULL,
  UNIQUE (owner_user_id, entry_id, run_id)
);`;
}
