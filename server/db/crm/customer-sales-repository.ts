import { randomUUID } from 'node:crypto';
import {
  type SalesCreate,
  type SalesRevision,
  type SalesValue,
  salesRequestText,
} from '../../../shared/crm/customer-sales.ts';
import {
  type CurrentSalesRecord,
  type CustomerSalesRecord,
  type SalesSum,
  summarizeCustomerSales,
} from '../../../shared/crm/sales-records.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import { insertRow } from '../engine/conditional-writes.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { parameterList } from '../engine/parameter-values.ts';
import { retryTransaction } from '../engine/retry-transaction.ts';
import { now, requireOwner } from '../records.ts';
import {
  type CustomerPlace,
  checkCustomer,
  lockPlace,
  PAGE,
  type Page,
  pageOf,
  placeOf,
  selectRecords,
} from './customer-place.ts';
import {
  appendSalesRevision,
  currentRecord,
  revisionEntry,
  type SalesRequest,
  type SalesRevisionRow,
  type SalesRow,
  salesSnapshots,
} from './sales-rows.ts';

/** What customers said to quotations, and how deals ended, as a person noted it. Nothing is ever overwritten. */
export const customerSales = { listSales, latestSales, createSalesRecord, reviseSalesRecord };

const selectSales = selectRecords('customer_sales_records');

const salesNotFound = () => new DomainError('SALES_NOT_FOUND', 404, '销售记录或关联会话不存在或无权访问');

/** A customer's records, the newest first, with the sums of all that was won. */
async function listSales(
  handle: DatabaseTransaction,
  owner: string,
  customerId: string,
  cursor?: string,
): Promise<Page<CustomerSalesRecord> & { summary: SalesSum[] }> {
  await checkCustomer(handle, owner, customerId, salesNotFound);
  const from = cursor && (await visibleSalesRecord(handle, owner, customerId, cursor));
  if (cursor && !from) throw salesNotFound();
  const older = from ? 'AND (record.created_at < $3 OR (record.created_at = $3 AND record.id < $4))' : '';
  const { rows } = await handle.query<SalesRow>(
    `${selectSales} WHERE record.owner_user_id = $1 AND contacts.customer_id = $2 ${older}
     ORDER BY record.created_at DESC, record.id DESC LIMIT ${PAGE + 1}`,
    [owner, customerId, ...(from ? [from.created_at, from.id] : [])],
  );
  const { items, nextCursor } = pageOf(rows);
  const summary = summarizeCustomerSales(await latestSales(handle, owner, { customerIds: [customerId] }));
  return { items: await salesSnapshots(handle, items), nextCursor, summary };
}

/** Each record as it stands now. */
export async function latestSales(
  handle: DatabaseTransaction,
  owner: string,
  { accountId = null, customerIds }: { accountId?: string | null; customerIds?: readonly string[] } = {},
): Promise<CurrentSalesRecord[]> {
  requireOwner(owner);
  if (customerIds?.length === 0) return [];
  const { rows } = await handle.query<SalesRow>(
    `${selectSales} WHERE record.owner_user_id = $1 AND ($2::text IS NULL OR record.account_id = $2)
       ${customerIds ? `AND contacts.customer_id IN (${parameterList(customerIds, 3)})` : ''}
     ORDER BY record.id`,
    [owner, accountId, ...(customerIds ?? [])],
  );
  if (rows.length === 0) return [];
  const those = customerIds && rows.map(({ id }) => id);
  const { rows: revisions } = await handle.query<SalesRevisionRow>(
    `SELECT revision.* FROM customer_sales_revisions revision
     WHERE revision.owner_user_id = $1 ${those ? `AND revision.record_id IN (${parameterList(those, 2)})` : ''}
       AND NOT EXISTS (
         SELECT 1 FROM customer_sales_revisions later
         WHERE later.record_id = revision.record_id AND later.version > revision.version)`,
    [owner, ...(those ?? [])],
  );
  const newest = new Map(revisions.map((revision) => [revision.record_id, revisionEntry(revision)]));
  return rows.flatMap((row) => {
    const current = newest.get(row.id);
    return current ? currentRecord(row, current) : [];
  });
}

function createSalesRecord(
  database: Database,
  owner: string,
  customerId: string,
  input: SalesCreate,
): Promise<CustomerSalesRecord> {
  const { requestId, accountId, conversationId, quoteId, kind } = input;
  const place = { customerId, accountId, conversationId };
  const request = { id: requestId, textFor: (customer: string) => salesRequestText(customer, input) };
  return retryTransaction(database, async (transaction) => {
    await lockPlace(transaction, owner, place, salesNotFound);
    const repeated = await findRepeated(transaction, owner, request);
    if (repeated) return repeated;
    checkValue(kind, input);
    if (quoteId) await checkQuotation(transaction, owner, place, quoteId);
    const row = {
      id: randomUUID(),
      owner_user_id: owner,
      customer_id: customerId,
      account_id: accountId,
      conversation_id: conversationId,
      quote_id: quoteId,
      kind,
      created_at: now(),
    };
    await insertRow(transaction, 'customer_sales_records', row);
    const record: SalesRow = { ...row, present_customer_id: customerId };
    await appendSalesRevision(
      transaction,
      record,
      { ...input, action: 'create', reason: null, version: 1 },
      request,
    );
    return snapshotOf(transaction, record);
  });
}

async function reviseSalesRecord(
  database: Database,
  owner: string,
  customerId: string,
  id: string,
  input: SalesRevision,
): Promise<CustomerSalesRecord> {
  const { requestId, expectedVersion, action, reason, value } = input;
  if ((action === 'correct') !== Boolean(value)) {
    throw new DomainError('SALES_REVISION_VALUE', 422, '更正须填写完整新值，撤销不接收新值');
  }
  const textFor = (customer: string) => salesRequestText(customer, { id, ...input });
  const request = { id: requestId, textFor };
  return retryTransaction(database, async (transaction) => {
    const record = await visibleSalesRecord(transaction, owner, customerId, id);
    if (!record) throw salesNotFound();
    await lockPlace(transaction, owner, placeOf(record), salesNotFound);
    await transaction.query('SELECT id FROM customer_sales_records WHERE id = $1 FOR UPDATE', [id]);
    const repeated = await findRepeated(transaction, owner, request);
    if (repeated) return repeated;
    const { current } = await snapshotOf(transaction, record);
    if (current.version !== expectedVersion) {
      throw new DomainError('SALES_VERSION_CONFLICT', 409, '记录已更新，请刷新后再修改');
    }
    if (action === 'retract' && current.action === 'retract') {
      throw new DomainError('SALES_RETRACTED', 409, '该记录已撤销');
    }
    if (value) checkValue(record.kind, value);
    const revision = { ...(value ?? current), action, reason, version: current.version + 1 };
    await appendSalesRevision(transaction, record, revision, request);
    return snapshotOf(transaction, record);
  });
}

function checkValue(kind: SalesRow['kind'], value: SalesValue): void {
  const { amount, currency, feedback, outcome, occurredAt } = value;
  if ((amount === null) !== (currency === null)) {
    throw new DomainError('SALES_MONEY', 422, '金额和币种须同时填写，未知时同时留空');
  }
  const [needed, other] = kind === 'outcome' ? [outcome, feedback] : [feedback, outcome];
  if (!needed || other) throw new DomainError('SALES_VALUE', 422, '请填写对应的报价反馈或人工结果');
  // The clocks of page and server may differ a little.
  if (Date.parse(occurredAt) > Date.now() + 60_000) {
    throw new DomainError('SALES_NOT_OCCURRED', 422, '只能记录已发生的反馈或结果');
  }
}

/** A quotation that was made in this conversation, and that still stands. */
async function checkQuotation(
  transaction: DatabaseTransaction,
  owner: string,
  { accountId, conversationId }: CustomerPlace,
  quoteId: string,
): Promise<void> {
  const { rows } = await transaction.query(
    `SELECT document.id FROM workbench_documents document
     JOIN conversations ON conversations.id = document.conversation_id
       AND conversations.contact_id = document.contact_id
     WHERE document.id = $1 AND document.owner_user_id = $2 AND document.type = 'QUOTATION'
       AND document.status <> 'void' AND document.deleted_at IS NULL
       AND document.account_id = $3 AND document.conversation_id = $4`,
    [quoteId, owner, accountId, conversationId],
  );
  if (rows.length === 0) throw salesNotFound();
}

async function findRepeated(
  transaction: DatabaseTransaction,
  owner: string,
  request: SalesRequest,
): Promise<CustomerSalesRecord | null> {
  const { rows: revisions } = await transaction.query<{ record_id: string; request_json: string }>(
    'SELECT record_id, request_json FROM customer_sales_revisions WHERE owner_user_id = $1 AND request_id = $2',
    [owner, request.id],
  );
  const [stored] = revisions;
  if (!stored) return null;
  const { rows } = await transaction.query<SalesRow>(`${selectSales} WHERE record.id = $1`, [
    stored.record_id,
  ]);
  const [record] = rows;
  if (!record || stored.request_json !== request.textFor(record.customer_id)) {
    throw new DomainError('SALES_REQUEST_CONFLICT', 409, '该请求编号已用于其他内容');
  }
  return snapshotOf(transaction, record);
}

async function visibleSalesRecord(
  handle: DatabaseTransaction,
  owner: string,
  customerId: string,
  id: string,
): Promise<SalesRow | undefined> {
  const { rows } = await handle.query<SalesRow>(
    `${selectSales} WHERE record.id = $1 AND record.owner_user_id = $2 AND contacts.customer_id = $3`,
    [id, owner, customerId],
  );
  return rows[0];
}

async function snapshotOf(handle: DatabaseTransaction, record: SalesRow): Promise<CustomerSalesRecord> {
  const [snapshot] = await salesSnapshots(handle, [record]);
  return snapshot as CustomerSalesRecord;
}
