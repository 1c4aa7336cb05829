import type { SchemaVersion } from '../schema-version.ts';
import { addColumns } from '../table-changes.ts';

/**
 * The name under which the user had added a contact stood in place of the one that the contact gives itself. The customer
 * tells who was added so: the phone's address book takes the contact over.
 */
export const typedNames: SchemaVersion = {
  version: 61,
  name: 'typed_names',
  async apply(transaction) {
    await addColumns(transaction, 'contacts', { typed_name: "VARCHAR(255) NOT NULL DEFAULT ''" });
    await transaction.query(
      // MySQL sets them in this order.
      `UPDATE contacts SET typed_name = profile_name, profile_name = ''
       WHERE profile_name <> '' AND customer_id IN (SELECT id FROM customers WHERE created_source = 'manual')`,
    );
  },
};
