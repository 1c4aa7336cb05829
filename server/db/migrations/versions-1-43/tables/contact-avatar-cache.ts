/** The last lookup of each contact's picture; no storage key means that the contact has none. */
export const contactCacheSchema = `CREATE TABLE contact_avatar_cache (
  owner_user_id VARCHAR(191) NOT NULL,
  account_id VARCHAR(191) NOT NULL,
  jid VARCHAR(191) NOT NULL,
  storage_key VARCHAR(512),
  checked_at VARCHAR(40) NOT NULL,
  PRIMARY KEY (owner_user_id, account_id, jid)
);`;
