import type { SchemaVersion } from '../schema-version.ts';
import { addIndex } from '../table-changes.ts';
import { tellingTexts } from './52-sale-signal-blanks.ts';

/** What is known of one customer is read without going through everybody else's, and through all of a long chat. */
export const customerIndexes: SchemaVersion = {
  version: 54,
  name: 'customer_indexes',
  async apply(transaction) {
    await addIndex(transaction, {
      table: 'conversations',
      name: 'conversations_contact_idx',
      columns: 'contact_id',
    });
    // There is one for each message, and few others.
    await addIndex(transaction, {
      table: 'followup_events',
      name: 'followup_events_kind_idx',
      columns: 'customer_id, kind, occurred_at',
    });
    if (transaction.kind === 'mysql') {
      return addIndex(transaction, {
        table: 'messages',
        name: 'messages_revoked_idx',
        columns: 'revoked_at',
      });
    }
    await transaction.exec(
      `CREATE INDEX IF NOT EXISTS messages_revoked_idx ON messages (id) WHERE revoked_at IS NOT NULL;
       CREATE INDEX IF NOT EXISTS messages_telling_idx ON messages (conversation_id)
         WHERE LOWER(body) COLLATE "C" ~ '${tellingTexts}';
       DROP INDEX IF EXISTS messages_sale_signal_idx`,
    );
  },
};
