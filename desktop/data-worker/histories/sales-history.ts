import {
  asObject,
  type HistoryRecord,
  type HistoryRevision,
  historyConflict,
  parseJson,
  type Refuse,
  recordHistories,
  type StoredObject,
} from './record-histories.ts';

/** A row of `customer_sales_records`. */
export interface SalesRecord extends HistoryRecord {
  quote_id: string | null;
  kind: string;
  created_at: string;
}

/** A row of `customer_sales_revisions`. */
export interface SalesRevision extends HistoryRevision {
  feedback: string | null;
  outcome: string | null;
  amount: string | null;
  currency: string | null;
  note: string | null;
  occurred_at: string;
}

export function salesConflict(recordId: string, detail: string): Error {
  return historyConflict('销售', recordId, detail);
}

export function salesHistories(
  records: readonly SalesRecord[],
  revisions: readonly SalesRevision[],
): Map<SalesRecord, SalesRevision[]> {
  return recordHistories(records, revisions, salesConflict, {
    noRevisions: '销售记录缺少修订历史',
    noRecord: '修订缺少销售主记录',
  });
}

/** Checks that a record's revisions agree with one another and with the requests stored with them. */
export function checkSalesHistory(record: SalesRecord, revisions: readonly SalesRevision[]): void {
  const refuse = (detail: string) => salesConflict(record.id, detail);
  const owner = record.owner_user_id;
  let previous: SalesRevision | undefined;
  for (const [index, revision] of revisions.entries()) {
    const isSound =
      revision.owner_user_id === owner &&
      revision.actor_user_id === owner &&
      revision.version === index + 1 &&
      (revision.action === 'create') === (index === 0);
    if (!isSound) throw refuse('修订 owner、动作或版本链无效');
    const request = asObject(parseJson(revision.request_json, () => refuse('request_json 不是有效 JSON')));
    if (!isRequestFor(record, revision, request)) throw refuse('request_json 与原始关联或修订不一致');
    checkValue(revision, previous, request, refuse);
    if ((previous ? request.reason : null) !== revision.reason) {
      throw refuse('request_json 与更正或撤销原因不一致');
    }
    previous = revision;
  }
}

function isRequestFor(record: SalesRecord, revision: SalesRevision, request: StoredObject): boolean {
  if (request.requestId !== revision.request_id || request.customerId !== record.customer_id) return false;
  if (revision.version > 1) {
    return (
      request.id === record.id &&
      request.action === revision.action &&
      request.expectedVersion === revision.version - 1
    );
  }
  return (
    request.accountId === record.account_id &&
    request.conversationId === record.conversation_id &&
    request.quoteId === record.quote_id &&
    request.kind === record.kind
  );
}

/** A withdrawal repeats what it withdraws; every other revision stores what was asked for. */
function checkValue(
  revision: SalesRevision,
  previous: SalesRevision | undefined,
  request: StoredObject,
  refuse: Refuse,
): void {
  if (!previous || (revision.action === 'correct' && request.value !== undefined)) {
    const { feedback, outcome, amount, currency, note, occurredAt } = previous
      ? asObject(request.value)
      : request;
    const asked = { feedback, outcome, amount, currency, note, occurred_at: occurredAt };
    if (!hasValue(revision, asked)) throw refuse('request_json 与修订快照不一致');
  } else if (revision.action !== 'retract' || request.value !== undefined || !hasValue(revision, previous)) {
    throw refuse('request_json 与撤销快照不一致');
  }
}

const valueColumns = ['feedback', 'outcome', 'amount', 'currency', 'note', 'occurred_at'] as const;

function hasValue(
  revision: SalesRevision,
  value: { [Column in (typeof valueColumns)[number]]: unknown },
): boolean {
  return valueColumns.every((column) => revision[column] === value[column]);
}
