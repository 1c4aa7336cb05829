/*
 * Defines and creates two tables: one row for each combination of owner, customer, account and
 * conversation, and numbered revisions that hold the actual values. The schema function returns
 * the statements for either dialect, and the migration runs them in order on the transaction it is
 * given.
 */
import type { DatabaseTransaction } from '../../../engine/database.ts';
import { columnTypes } from './column-types.ts';

/** What a customer asked for in a conversation, with its revisions. */
export function customerRequirementsSchema(mysql = false): string[] {
  const { id, longText, options } = columnTypes(mysql);
  // The parent table comes first because the revisions refer to it. Its second unique key looks
  // redundant beside the primary key, but the two-column foreign key needs it as a target, and so
  // a revision cannot belong to another owner than its record. If version 2 of a record exists, a
  // second version 2 is refused.
  return [
    `CREATE TABLE IF NOT EXISTS customer_requirements (
      id ${id} PRIMARY KEY,
      owner_user_id VARCHAR(191) NOT NULL,
      customer_id ${id} NOT NULL,
      account_id ${id} NOT NULL,
      conversation_id ${id} NOT NULL,
      created_at VARCHAR(32) NOT NULL,
      UNIQUE (owner_user_id, customer_id, account_id, conversation_id),
      UNIQUE (owner_user_id, id)
    )${options}`,
    `CREATE TABLE IF NOT EXISTS customer_requirement_revisions (
      id ${id} PRIMARY KEY,
      record_id ${id} NOT NULL,
      owner_user_id VARCHAR(191) NOT NULL,
      version INTEGER NOT NULL CHECK (version > 0),
      action VARCHAR(10) NOT NULL CHECK (action IN ('manual', 'propose', 'confirm', 'reject')),
      field VARCHAR(20) NOT NULL,
      value ${longText},
      candidate_id ${id},
      source_json ${longText} NOT NULL,
      reason VARCHAR(500),
      actor_user_id VARCHAR(191) NOT NULL,
      created_at VARCHAR(32) NOT NULL,
      request_id VARCHAR(36) NOT NULL,
      request_json ${longText} NOT NULL,
      UNIQUE (record_id, version),
      UNIQUE (owner_user_id, request_id),
      FOREIGN KEY (owner_user_id, record_id) REFERENCES customer_requirements (owner_user_id, id)
    )${options}`,
  ];
}

export async function migrateCustomerRequirements(transaction: DatabaseTransaction): Promise<void> {
  for (const statement of customerRequirementsSchema(transaction.kind === 'mysql')) {
    await transaction.exec(statement);
  }
}
