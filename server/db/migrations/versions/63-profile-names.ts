import type { SchemaVersion } from '../schema-version.ts';
import { addColumns } from '../table-changes.ts';

/** What contacts call themselves. The name that is stored already may be the one in the user's own address book. */
export const profileNames: SchemaVersion = {
  version: 63,
  name: 'profile_names',
  apply: (transaction) =>
    addColumns(transaction, 'contacts', { profile_name: "VARCHAR(255) NOT NULL DEFAULT ''" }),
};
