import type { DatabaseTransaction } from '../../engine/database.ts';
import { hasConstraint } from '../../engine/mysql-schema.ts';
import type { SchemaVersion } from '../schema-version.ts';
import { addColumns, addIndex } from '../table-changes.ts';

/** A phone was one entry for all owners, and one that named a removed account's contact was nobody's any more. */
export const crmContactOwners: SchemaVersion = {
  version: 53,
  name: 'crm_contact_owners',
  async apply(transaction) {
    await addColumns(transaction, 'crm_contacts', { owner_user_id: "VARCHAR(191) NOT NULL DEFAULT ''" });
    await dropUniquePhone(transaction);
    await addIndex(transaction, {
      table: 'crm_contacts',
      name: 'crm_contacts_owner_phone_unique',
      columns: 'owner_user_id, phone',
      unique: true,
    });
    await findOwners(transaction);
  },
};

async function dropUniquePhone(transaction: DatabaseTransaction): Promise<void> {
  if (transaction.kind !== 'mysql') {
    await transaction.exec('ALTER TABLE crm_contacts DROP CONSTRAINT IF EXISTS crm_contacts_phone_key');
  } else if (await hasConstraint(transaction, 'crm_contacts', 'crm_contacts_phone_unique')) {
    await transaction.exec('ALTER TABLE crm_contacts DROP INDEX crm_contacts_phone_unique');
  }
}

/** The owner of the contact that was added, else of one with this phone; what is left belongs to the only owner. */
async function findOwners(transaction: DatabaseTransaction): Promise<void> {
  const { rows } = await transaction.query<{ owner: string }>(
    `SELECT owner_user_id AS owner FROM channel_accounts WHERE owner_user_id IS NOT NULL
     UNION SELECT owner_user_id FROM workbench_settings ORDER BY owner`,
  );
  const own = `FROM contacts JOIN channel_accounts account ON account.id = contacts.account_id
    WHERE account.owner_user_id = $1`;
  const rules = [
    `source_contact_id IN (SELECT contacts.id ${own})`,
    `phone IN (SELECT contacts.phone ${own})`,
  ];
  if (rows.length === 1) rules.push('TRUE');
  for (const rule of rules) {
    for (const { owner } of rows) {
      await transaction.query(
        `UPDATE crm_contacts SET owner_user_id = $1 WHERE owner_user_id = '' AND ${rule}`,
        [owner],
      );
    }
  }
}
