import type { SchemaVersion } from '../schema-version.ts';
import { addColumns } from '../table-changes.ts';

/**
 * What contacts call themselves. The official channel has told nothing else so far; on a linked phone, the name that is stored
 * may be the one in its user's address book.
 */
export const profileNames: SchemaVersion = {
  version: 59,
  name: 'profile_names',
  async apply(transaction) {
    await addColumns(transaction, 'contacts', { profile_name: "VARCHAR(255) NOT NULL DEFAULT ''" });
    await transaction.query(
      `UPDATE contacts SET profile_name = LEFT(display_name, 255)
       WHERE source = 'meta' AND origin = 'inbound_message' AND display_name <> COALESCE(phone, '')`,
    );
  },
};
