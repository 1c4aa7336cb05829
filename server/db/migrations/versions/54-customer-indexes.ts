import type { SchemaVersion } from '../schema-version.ts';
import { addIndex } from '../table-changes.ts';

/** All that is known of a customer stands with the chats of a few contacts. */
export const customerIndexes: SchemaVersion = {
  version: 54,
  name: 'customer_indexes',
  apply: (transaction) =>
    addIndex(transaction, {
      table: 'conversations',
      name: 'conversations_contact_idx',
      columns: 'contact_id',
    }),
};
