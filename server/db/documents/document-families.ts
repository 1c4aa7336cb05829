import { randomUUID } from 'node:crypto';
import type { DocumentPayload } from '../../../shared/documents/document-payload.ts';
import type { DocumentType, TradeDocument } from '../../../shared/documents/document-types.ts';
import { quotationIdentity } from '../../../shared/documents/quotation-family.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import { insertIfAbsent } from '../engine/conditional-writes.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { retryTransaction } from '../engine/retry-transaction.ts';
import { lockShared } from '../engine/row-locks.ts';
import { requireOwner } from '../records.ts';
import { get, raw } from './document-records.ts';
import {
  type ConversionRequest,
  type DocumentDetails,
  insertDocument,
  selectDocuments,
} from './document-rows.ts';

/** How documents come about. All revisions of one make a family, and of each family the highest revision counts. */
export const documentFamilies = { create, revise, findConversion };

export interface DocumentCreateContext {
  /** The same again gives the document that stands there already. */
  id?: string | undefined;
  accountId: string;
  contactId: string;
  conversationId: string;
  /** What it is copied or converted from. */
  parentId?: string;
  /** The quotation that the sale began with; a new quotation is its own. */
  quoteId?: string;
  conversionRequest?: ConversionRequest;
}

async function create(
  database: Database,
  owner: string,
  type: DocumentType,
  payload: DocumentPayload,
  context: DocumentCreateContext,
  details: DocumentDetails = {},
): Promise<TradeDocument> {
  requireOwner(owner);
  const { accountId, contactId, conversationId, parentId = null, conversionRequest } = context;
  const { id = randomUUID() } = context;
  const createdId = await retryTransaction(database, async (transaction) => {
    await lockCustomer(transaction, owner, accountId, contactId);
    if (context.id && (await selectDocuments(transaction, owner, 'id = $2', [id])).length > 0) return id;
    if (conversionRequest && parentId) {
      const repeated = await converted(transaction, owner, parentId, type, conversionRequest);
      if (repeated) return repeated.document.id;
    }
    const number = await nextNumber(transaction, owner, type, payload.issueDate);
    const earlier =
      type === 'QUOTATION' ? await earlierQuotation(transaction, owner, contactId, payload) : undefined;
    const family = earlier ?? { revision: 1, rootId: id, parentId };
    const quoteId = type === 'QUOTATION' ? id : context.quoteId;
    if (!quoteId) throw new Error(`A ${type} needs the quotation that it belongs to`);
    const document = { id, type, number, ...family, quoteId, contactId, conversationId, payload };
    const { conversionRequest: _, ...given } = details;
    await insertDocument(transaction, owner, document, accountId, {
      ...given,
      ...(conversionRequest && { conversionRequest }),
    });
    return id;
  });
  return get(database, owner, createdId);
}

/**
 * Documents for one customer come about one after the other, so a repeated request finds what the first one made. None is
 * left behind when the account is removed meanwhile.
 */
async function lockCustomer(
  transaction: DatabaseTransaction,
  owner: string,
  accountId: string,
  contactId: string,
): Promise<void> {
  await lockShared(transaction, 'channel_accounts', accountId);
  const contacts = await transaction.query(
    'SELECT id FROM contacts WHERE id = $1 AND account_id = $2 FOR UPDATE',
    [contactId, accountId],
  );
  // Only now, since on MySQL the first plain read decides what the transaction sees of others.
  const accounts = await transaction.query(
    'SELECT id FROM channel_accounts WHERE id = $1 AND owner_user_id = $2',
    [accountId, owner],
  );
  if (!accounts.rows[0]) throw new DomainError('ACCOUNT_NOT_FOUND', 404, '账号已删除或无权访问');
  if (!contacts.rows[0]) throw new DomainError('CONTACT_NOT_FOUND', 404, '联系人已删除或无权访问');
}

const prefixes: Record<DocumentType, string> = { QUOTATION: 'Q', PI: 'PI', PL: 'PL', CONTRACT: 'SC' };

/** Without gap or repeat: whoever counts next waits until this transaction ends, and a refused one counts nothing. */
async function nextNumber(
  transaction: DatabaseTransaction,
  owner: string,
  type: DocumentType,
  day: string,
): Promise<string> {
  const key = { owner_user_id: owner, type, issue_date: day };
  await insertIfAbsent(transaction, 'workbench_document_sequences', { ...key, sequence: 0 }, [
    'owner_user_id',
    'type',
    'issue_date',
  ]);
  const condition = 'WHERE owner_user_id = $1 AND type = $2 AND issue_date = $3';
  const values = Object.values(key);
  await transaction.query(
    `UPDATE workbench_document_sequences SET sequence = sequence + 1 ${condition}`,
    values,
  );
  const { rows } = await transaction.query<{ sequence: number }>(
    `SELECT sequence FROM workbench_document_sequences ${condition}`,
    values,
  );
  return `${prefixes[type]}-${day.replaceAll('-', '')}-${String(rows[0]?.sequence).padStart(3, '0')}`;
}

/** A new quotation for the same products is the next word in the same matter. */
async function earlierQuotation(
  transaction: DatabaseTransaction,
  owner: string,
  contactId: string,
  { lines }: DocumentPayload,
) {
  // What their prices rest on is far longer than all that they say, so it is read of the right one alone.
  const { rows } = await transaction.query<{ id: string; payload: string }>(
    `SELECT id, payload_json AS payload FROM workbench_documents
     WHERE owner_user_id = $1 AND contact_id = $2 AND type = 'QUOTATION'
     ORDER BY created_at DESC, revision DESC`,
    [owner, contactId],
  );
  const identity = quotationIdentity(lines);
  for (const { id, payload } of rows) {
    const said: DocumentPayload = JSON.parse(payload);
    if (quotationIdentity(said.lines) !== identity) continue;
    const [earlier] = await selectDocuments(transaction, owner, 'id = $2', [id]);
    if (!earlier || earlier.document.deletedAt) continue;
    const { rootId } = earlier.document;
    return { revision: await nextRevision(transaction, owner, rootId), rootId, parentId: id };
  }
  return undefined;
}

/**
 * Deleted revisions keep their place: they may come back. Those that a restored backup knows nothing of keep their
 * number: customers hold them.
 */
async function nextRevision(
  transaction: DatabaseTransaction,
  owner: string,
  rootId: string,
): Promise<number> {
  const { rows: roots } = await transaction.query<{ given: number | null }>(
    'SELECT revisions_given AS given FROM workbench_documents WHERE id = $1 AND owner_user_id = $2 FOR UPDATE',
    [rootId, owner],
  );
  const { rows } = await transaction.query<{ revision: number }>(
    `SELECT revision FROM workbench_documents WHERE owner_user_id = $1 AND root_id = $2
     ORDER BY revision DESC LIMIT 1 FOR UPDATE`,
    [owner, rootId],
  );
  return Math.max(Number(rows[0]?.revision ?? 0), Number(roots[0]?.given ?? 0)) + 1;
}

/** A new revision with its source's details and in its chat, unless others are given. */
async function revise(
  database: Database,
  owner: string,
  source: Pick<TradeDocument, 'id'>,
  payload: DocumentPayload,
  details?: DocumentDetails,
  chat?: Pick<TradeDocument, 'contactId' | 'conversationId'>,
): Promise<TradeDocument> {
  const stored = await raw(database, owner, source.id);
  const { type, number, rootId, quoteId, status } = stored.document;
  const { contactId, conversationId } = chat ?? stored.document;
  if (status === 'void') throw new DomainError('DOCUMENT_VOID', 409, '已作废单据不能修订，请复制为新单据');
  const id = randomUUID();
  await retryTransaction(database, async (transaction) => {
    await lockCustomer(transaction, owner, stored.accountId, contactId);
    const revision = await nextRevision(transaction, owner, rootId);
    const document = {
      id,
      type,
      number: `${number.replace(/_R\d+$/, '')}_R${revision}`,
      revision,
      rootId,
      parentId: source.id,
      quoteId,
      contactId,
      conversationId,
      payload,
    };
    await insertDocument(transaction, owner, document, stored.accountId, details ?? stored.details);
  });
  return get(database, owner, id);
}

/** What an earlier, identical request has made. */
async function findConversion(
  database: Database,
  owner: string,
  parentId: string,
  type: DocumentType,
  request: ConversionRequest,
): Promise<TradeDocument | null> {
  requireOwner(owner);
  const earlier = await converted(database, owner, parentId, type, request);
  if (earlier?.document.deletedAt) {
    throw new DomainError('DOCUMENT_DELETED', 410, '本次转换已生成单据，之后被删除；请在已删除列表恢复');
  }
  return earlier?.document ?? null;
}

async function converted(
  handle: DatabaseTransaction,
  owner: string,
  parentId: string,
  type: DocumentType,
  { key, hash }: ConversionRequest,
) {
  // The customer is the same, and has an index.
  const documents = await selectDocuments(
    handle,
    owner,
    `type = $2 AND parent_id = $3
       AND contact_id = (SELECT parent.contact_id FROM workbench_documents parent WHERE parent.id = $3)`,
    [type, parentId],
  );
  const earlier = documents.find(({ details }) => details.conversionRequest?.key === key);
  if (earlier && earlier.details.conversionRequest?.hash !== hash) {
    const message = '此转换请求已处理，请先恢复原提交结果后再修改';
    throw new DomainError('CONVERSION_REQUEST_CONFLICT', 409, message);
  }
  return earlier;
}
