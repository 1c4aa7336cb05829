/*
 * Builds the SQL text for two tables that depend on `channel_accounts`, with the column types of
 * the chosen dialect. Deleting an account removes its rows from both.
 */
import { columnTypes } from './column-types.ts';

/** The ids of conversations removed from the list, kept for their messages, and each account's history-sync state. */
export function conversationListTables(mysql = false): string {
  const { id, longText } = columnTypes(mysql);
  // Both statements come in one string. A link has no foreign key to `conversations`, so it stays
  // when that row is deleted.
  return `CREATE TABLE conversation_history_links (
  id ${id} PRIMARY KEY,
  account_id ${id} NOT NULL,
  contact_id ${id} NOT NULL,
  provider_conversation_id VARCHAR(255) NOT NULL,
  UNIQUE (account_id, provider_conversation_id),
  CONSTRAINT history_link_account_fk FOREIGN KEY (account_id) REFERENCES channel_accounts (id) ON DELETE CASCADE,
  CONSTRAINT history_link_contact_fk FOREIGN KEY (contact_id) REFERENCES contacts (id) ON DELETE CASCADE
);
CREATE TABLE channel_history_sync (
  account_id ${id} PRIMARY KEY,
  state_json ${longText} NOT NULL,
  CONSTRAINT history_sync_account_fk FOREIGN KEY (account_id) REFERENCES channel_accounts (id) ON DELETE CASCADE
);`;
}
