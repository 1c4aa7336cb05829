import { randomUUID } from 'node:crypto';
import type { SalesValue } from '../../../shared/crm/customer-sales.ts';
import type {
  CurrentSalesRecord,
  CustomerSalesRecord,
  SalesRevisionEntry,
} from '../../../shared/crm/sales-records.ts';
import { insertRow } from '../engine/conditional-writes.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import { parameterList } from '../engine/parameter-values.ts';
import { now } from '../records.ts';
import { type PlacedRow, placeOf } from './customer-place.ts';

export interface SalesRow extends PlacedRow {
  quote_id: string | null;
  kind: CurrentSalesRecord['kind'];
  created_at: string;
}

export interface SalesRevisionRow {
  id: string;
  record_id: string;
  version: number;
  action: SalesRevisionEntry['action'];
  feedback: SalesValue['feedback'];
  outcome: SalesValue['outcome'];
  amount: string | null;
  currency: SalesValue['currency'];
  note: string | null;
  occurred_at: string;
  reason: string | null;
  actor_user_id: string;
  created_at: string;
}

export function revisionEntry(row: SalesRevisionRow): SalesRevisionEntry {
  const { id, action, feedback, outcome, amount, currency, note, reason } = row;
  return {
    id,
    version: Number(row.version),
    action,
    feedback,
    outcome,
    amount,
    currency,
    note,
    occurredAt: row.occurred_at,
    reason,
    actorUserId: row.actor_user_id,
    createdAt: row.created_at,
  };
}

export function currentRecord(row: SalesRow, current: SalesRevisionEntry): CurrentSalesRecord {
  const { id, quote_id, kind } = row;
  return { id, ...placeOf(row), quoteId: quote_id, kind, version: current.version, current };
}

/** Some records with all of their revisions, in their order, in one statement. */
export async function salesSnapshots(
  handle: DatabaseTransaction,
  records: readonly SalesRow[],
): Promise<CustomerSalesRecord[]> {
  if (records.length === 0) return [];
  const ids = records.map(({ id }) => id);
  const { rows } = await handle.query<SalesRevisionRow>(
    `SELECT * FROM customer_sales_revisions WHERE record_id IN (${parameterList(ids, 1)}) ORDER BY version`,
    ids,
  );
  return records.flatMap((record) => {
    const history = rows.filter(({ record_id }) => record_id === record.id).map(revisionEntry);
    const current = history.at(-1);
    return current ? { ...currentRecord(record, current), history } : [];
  });
}

export interface SalesRequest {
  id: string;
  /** What is stored of it, by which it is known again, with the customer that the record names. */
  textFor: (customerId: string) => string;
}

export async function appendSalesRevision(
  transaction: DatabaseTransaction,
  record: Pick<SalesRow, 'id' | 'owner_user_id' | 'customer_id'>,
  revision: SalesValue & { action: SalesRevisionEntry['action']; reason: string | null; version: number },
  request: SalesRequest,
): Promise<void> {
  const { version, action, reason, feedback, outcome, amount, currency, note, occurredAt } = revision;
  await insertRow(transaction, 'customer_sales_revisions', {
    id: randomUUID(),
    record_id: record.id,
    owner_user_id: record.owner_user_id,
    version,
    action,
    feedback,
    outcome,
    amount,
    currency,
    note,
    occurred_at: occurredAt,
    reason,
    actor_user_id: record.owner_user_id,
    created_at: now(),
    request_id: request.id,
    request_json: request.textFor(record.customer_id),
  });
}
