/*
 * Plans which contacts share a customer, saves the plan under a hash of its own text, then links
 * the contacts one by one in the caller's transaction.
 */
import { createHash } from 'node:crypto';
import { type CustomerMergePlan, planCustomerMerges } from '../../../shared/crm/customer-identity.ts';
import { insertIfAbsent } from '../engine/conditional-writes.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import { databaseTimestamp } from '../engine/database-timestamp.ts';
import { linkCustomer, readContacts } from './customer-master.ts';
import { stableId } from './stable-id.ts';

/** Joins all contacts to customers. The plan is stored first and stays as the record of what was merged. */
export async function migrateCustomerIdentities(
  transaction: DatabaseTransaction,
): Promise<CustomerMergePlan> {
  // The fixed order keeps the plan's JSON, and so the report key, from depending on how the engine
  // returns the rows.
  const contacts = await readContacts(transaction, 'ORDER BY id');
  const plan = planCustomerMerges(contacts);
  if (contacts.length === 0) return plan;
  const report = JSON.stringify(plan);
  const reportKey = createHash('sha256').update(report).digest('hex');
  await insertIfAbsent(transaction, 'customer_merge_reports', {
    id: stableId(`report:${reportKey}`),
    report_key: reportKey,
    report_json: report,
    created_at: databaseTimestamp(new Date()),
  });
  // linkCustomer gets only the id and reads the contact again.
  for (const { id } of contacts) await linkCustomer(transaction, id);
  return plan;
}
