/*
 * Creates a table of sales records and a table of their numbered revisions, in the words of the
 * engine that the transaction reports. The tables come first and then, outside MySQL, the index on
 * the records. Each statement can run again when its table or index is already there.
 */
import type { DatabaseTransaction } from '../../../engine/database.ts';
import { columnTypes } from './column-types.ts';

/**
 * Shared by both dialects so that their indexes cannot drift apart. After owner and customer come
 * the time and then `id`, which gives records of the same time a fixed order.
 */
const scopeColumns = 'owner_user_id, customer_id, created_at, id';

/**
 * Sales facts of a conversation with their revisions. They name accounts, conversations and quotations without
 * foreign keys, because they outlive a deleted conversation or quotation.
 */
export function customerSalesSchema(mysql = false): string[] {
  const { id, longText, options } = columnTypes(mysql);
  // The last check ties amount and currency together: both are set or both are null, so an amount
  // of 120 without a currency is refused. The unique `request_id` for each owner stops a repeated
  // request from storing a second revision.
  return [
    `CREATE TABLE IF NOT EXISTS customer_sales_records (
      id ${id} PRIMARY KEY,
      owner_user_id VARCHAR(191) NOT NULL,
      customer_id ${id} NOT NULL,
      account_id ${id} NOT NULL,
      conversation_id ${id} NOT NULL,
      quote_id ${id},
      kind VARCHAR(20) NOT NULL CHECK (kind IN ('quote_feedback', 'outcome')),
      created_at VARCHAR(32) NOT NULL,
      UNIQUE (owner_user_id, id)${mysql ? `,\n      KEY customer_sales_scope_idx (${scopeColumns})` : ''}
    )${options}`,
    `CREATE TABLE IF NOT EXISTS customer_sales_revisions (
      id ${id} PRIMARY KEY,
      record_id ${id} NOT NULL,
      owner_user_id VARCHAR(191) NOT NULL,
      version INTEGER NOT NULL CHECK (version > 0),
      action VARCHAR(10) NOT NULL CHECK (action IN ('create', 'correct', 'retract')),
      feedback VARCHAR(24),
      outcome VARCHAR(10),
      amount VARCHAR(15),
      currency VARCHAR(3),
      note ${longText},
      occurred_at VARCHAR(32) NOT NULL,
      reason VARCHAR(1000),
      actor_user_id VARCHAR(191) NOT NULL,
      created_at VARCHAR(32) NOT NULL,
      request_id VARCHAR(36) NOT NULL,
      request_json ${longText} NOT NULL,
      UNIQUE (record_id, version),
      UNIQUE (owner_user_id, request_id),
      FOREIGN KEY (owner_user_id, record_id) REFERENCES customer_sales_records (owner_user_id, id),
      CHECK ((amount IS NULL) = (currency IS NULL))
    )${options}`,
  ];
}

/** For the PostgreSQL engines; on MySQL the table declares the index itself. */
export const customerSalesIndex = `CREATE INDEX IF NOT EXISTS customer_sales_scope_idx
  ON customer_sales_records (${scopeColumns})`;

export async function migrateCustomerSales(transaction: DatabaseTransaction): Promise<void> {
  const mysql = transaction.kind === 'mysql';
  for (const statement of customerSalesSchema(mysql)) await transaction.exec(statement);
  // MySQL has no `IF NOT EXISTS` for `CREATE INDEX`, so this statement would fail there.
  if (!mysql) await transaction.exec(customerSalesIndex);
}
