import { randomUUID } from 'node:crypto';
import type { SalesRecord, SalesRevision } from '../../desktop/data-worker/histories/sales-history.ts';
import { type SalesValue, salesRequestText } from '../../shared/crm/customer-sales.ts';

type Step = { action: 'correct'; value: Partial<SalesValue> } | { action: 'retract' };

export function buildSalesRecord(given: Partial<SalesRecord> = {}): SalesRecord {
  const ids = { id: randomUUID(), owner_user_id: randomUUID(), customer_id: randomUUID() };
  const place = { account_id: randomUUID(), conversation_id: randomUUID(), quote_id: null };
  return { ...ids, ...place, kind: 'outcome', created_at: '2026-01-05T09:00:00.000Z', ...given };
}

/** The revisions of a deal that a person notes as won, and then corrects or withdraws in these steps. */
export function buildSalesRevisions(record: SalesRecord, steps: readonly Step[] = []): SalesRevision[] {
  const { id, owner_user_id } = record;
  const place = { accountId: record.account_id, conversationId: record.conversation_id };
  const money = { amount: '1200.50', currency: 'USD' } as const;
  let value: SalesValue = {
    ...money,
    feedback: null,
    outcome: 'won',
    note: null,
    occurredAt: '2026-01-05T08:00:00.000Z',
  };
  return [undefined, ...steps].map((step, index) => {
    if (step?.action === 'correct') value = { ...value, ...step.value };
    const { occurredAt, ...columns } = value;
    const requestId = randomUUID();
    const change = step && {
      id,
      requestId,
      expectedVersion: index,
      action: step.action,
      reason: 'typo',
      ...(step.action === 'correct' && { value }),
    };
    const creation = { ...value, ...place, requestId, quoteId: record.quote_id, kind: 'outcome' } as const;
    return {
      id: randomUUID(),
      record_id: id,
      owner_user_id,
      version: index + 1,
      action: step?.action ?? 'create',
      ...columns,
      occurred_at: occurredAt,
      reason: change?.reason ?? null,
      actor_user_id: owner_user_id,
      created_at: new Date(Date.UTC(2026, 0, 5, 9, index)).toISOString(),
      request_id: requestId,
      request_json: salesRequestText(record.customer_id, change ?? creation),
    };
  });
}
