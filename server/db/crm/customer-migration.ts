import { createHash } from 'node:crypto';
import { type CustomerMergePlan, planCustomerMerges } from '../../../shared/crm/customer-identity.ts';
import { insertIfAbsent } from '../engine/conditional-writes.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import { databaseTimestamp } from '../engine/database-timestamp.ts';
import { linkCustomer, readContacts } from './customer-master.ts';
import { messageFacts, quoteFacts } from './followup-facts.ts';
import { stableId } from './stable-id.ts';

/** Joins all contacts to customers. The plan is stored first and stays as the record of what was merged. */
export async function migrateCustomerIdentities(
  transaction: DatabaseTransaction,
): Promise<CustomerMergePlan> {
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
  for (const { id } of contacts) await linkCustomer(transaction, id);
  return plan;
}

/** Derives the follow-up facts of all stored messages and sent quotations; those already stored are passed over. */
export async function backfillCustomerFacts(transaction: DatabaseTransaction): Promise<void> {
  await storeFacts(transaction, messageFacts);
  await storeFacts(transaction, `${quoteFacts} AND m.id = d.message_id`);
}

/**
 * Stores the events that `sentEvent` describes, under the same ids. The server makes them by itself: there may be a
 * million, and whoever starts the program waits for them.
 */
async function storeFacts(transaction: DatabaseTransaction, facts: string): Promise<void> {
  const [hash, ifStored] =
    transaction.kind === 'mysql'
      ? ['SHA2(source_key, 256)', 'ON DUPLICATE KEY UPDATE followup_events.id = followup_events.id']
      : ["encode(sha256(convert_to(source_key, 'UTF8')), 'hex')", 'ON CONFLICT DO NOTHING'];
  const id = `concat(substr(hash, 1, 8), '-', substr(hash, 9, 4), '-5', substr(hash, 14, 3), '-8',
    substr(hash, 18, 3), '-', substr(hash, 21, 12))`;
  await transaction.query(
    `INSERT INTO followup_events
       (id, customer_id, account_id, conversation_id, kind, occurred_at, source, quote_id, source_key, created_at)
     SELECT ${id}, customer_id, account_id, conversation_id, kind, seen_at, 'system', quote_id, source_key,
       $1::timestamptz
     FROM (
       SELECT keyed.*, ${hash} AS hash FROM (
         SELECT fact.*, COALESCE(sent_at, occurred_at) AS seen_at,
           CASE WHEN quote_id IS NOT NULL THEN 'quote_sent'
             WHEN direction = 'inbound' THEN 'message_in' ELSE 'message_out' END AS kind,
           CASE WHEN quote_id IS NOT NULL THEN concat('quote:', quote_id, ':', message_id)
             ELSE concat(direction, ':', message_id) END AS source_key
         FROM (${facts} AND p.customer_id IS NOT NULL) fact
       ) keyed
     ) hashed
     ${ifStored}`,
    [databaseTimestamp(new Date())],
  );
}
