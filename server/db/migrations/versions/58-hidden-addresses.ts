import type { SchemaVersion } from '../schema-version.ts';
import { createTables } from '../table-changes.ts';

/** The number behind the address by which a channel names somebody who hides it. */
export const hiddenAddresses: SchemaVersion = {
  version: 58,
  name: 'hidden_addresses',
  apply: (transaction) =>
    createTables(
      transaction,
      `CREATE TABLE hidden_addresses (
         account_id VARCHAR(191) NOT NULL,
         address VARCHAR(191) NOT NULL,
         phone VARCHAR(32) NOT NULL,
         PRIMARY KEY (account_id, address)
       )`,
    ),
};
