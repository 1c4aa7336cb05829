import { createHash } from 'node:crypto';
import { type CustomerMergePlan, planCustomerMerges } from '../../../shared/crm/customer-identity.ts';
import { insertIfAbsent } from '../engine/conditional-writes.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import { databaseTimestamp } from '../engine/database-timestamp.ts';
import type { SqlValue } from '../engine/parameter-values.ts';
import { linkCustomer, readContacts } from './customer-master.ts';
import { eventRow, messageFacts, quoteFacts, type SentFact, sentEvent } from './followup-facts.ts';
import { stableId } from './stable-id.ts';

const factsPerInsert = 250;

type LinkedFact = SentFact & { customer_id: string };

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
  const createdAt = new Date();
  const store = async (facts: string, params: SqlValue[]) => {
    const { rows } = await transaction.query<LinkedFact>(`${facts} AND p.customer_id IS NOT NULL`, params);
    for (let start = 0; start < rows.length; start += factsPerInsert) {
      const batch = rows.slice(start, start + factsPerInsert);
      await insertEvents(transaction, batch, createdAt);
    }
  };
  // Chat by chat, so that the whole history never stands in memory.
  const { rows: conversations } = await transaction.query<{ id: string }>('SELECT id FROM conversations');
  for (const { id } of conversations) await store(`${messageFacts} AND m.conversation_id = $1`, [id]);
  await store(`${quoteFacts} AND m.id = d.message_id`, []);
}

async function insertEvents(
  transaction: DatabaseTransaction,
  facts: LinkedFact[],
  createdAt: Date,
): Promise<void> {
  const events = facts.map((fact) => eventRow(sentEvent(fact, fact.customer_id), createdAt));
  const columns = Object.keys(events[0] ?? {});
  const rows = events.map((_, row) => {
    const placeholders = columns.map((_, column) => `$${row * columns.length + column + 1}`);
    return `(${placeholders.join(', ')})`;
  });
  await transaction.query(
    `INSERT INTO followup_events (${columns.join(', ')}) VALUES ${rows.join(', ')}
     ${transaction.kind === 'mysql' ? 'ON DUPLICATE KEY UPDATE id = id' : 'ON CONFLICT DO NOTHING'}`,
    events.flatMap((event) => Object.values(event)),
  );
}
