import type { SchemaVersion } from '../schema-version.ts';
import { createTables } from '../table-changes.ts';

/** Earlier versions of the program made the tables when they were first needed, without indexes. */
export const receptionTables: SchemaVersion = {
  version: 46,
  name: 'reception',
  async apply(transaction) {
    await createTables(
      transaction,
      `CREATE TABLE reception_settings (
         owner_id VARCHAR(191) PRIMARY KEY,
         data_json TEXT NOT NULL
       );
       CREATE TABLE reception_conversations (
         id VARCHAR(191) PRIMARY KEY,
         owner_id VARCHAR(191) NOT NULL,
         account_id VARCHAR(191) NOT NULL,
         data_json TEXT NOT NULL
       );
       CREATE TABLE reception_jobs (
         id VARCHAR(191) PRIMARY KEY,
         owner_id VARCHAR(191) NOT NULL,
         account_id VARCHAR(191) NOT NULL,
         conversation_id VARCHAR(191) NOT NULL,
         status VARCHAR(32) NOT NULL,
         budget_day VARCHAR(10),
         updated_at VARCHAR(32) NOT NULL,
         data_json TEXT NOT NULL
       )`,
      [
        // Finished jobs stay, and nobody who looks for the others reads them.
        { table: 'reception_jobs', name: 'reception_jobs_status_idx', columns: 'status' },
        { table: 'reception_jobs', name: 'reception_jobs_owner_idx', columns: 'owner_id, updated_at' },
        { table: 'reception_jobs', name: 'reception_jobs_budget_idx', columns: 'owner_id, budget_day' },
        { table: 'reception_jobs', name: 'reception_jobs_chat_idx', columns: 'conversation_id, updated_at' },
        { table: 'reception_conversations', name: 'reception_conversations_owner_idx', columns: 'owner_id' },
      ],
    );
  },
};
