import type {
  DocumentFilter,
  ListedDocument,
  TradeDocument,
} from '../../../shared/documents/document-types.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import type { Database } from '../engine/database.ts';
import { retryTransaction } from '../engine/retry-transaction.ts';
import { now, requireOwner } from '../records.ts';
import {
  lockDocument,
  lockUsableDocument,
  type StoredDocument,
  selectDocuments,
  updateDocument,
} from './document-rows.ts';
import { selectListed } from './listed-documents.ts';
import { isLive } from './live-sends.ts';
import { recoverSending } from './send-recovery.ts';

/** Documents as they stand. Whoever reads one learns what has become of its last send. */
export const documentRecords = { list, listed, raw, get, setDeleted, void: voidDocument };

/** The newest first. */
async function list(
  database: Database,
  owner: string,
  filter: DocumentFilter = {},
): Promise<TradeDocument[]> {
  await recoverSending(database, owner);
  const documents = await selectDocuments(database, owner, ...asked(filter));
  return documents.map(({ document }) => document);
}

/** The same ones as lists show them. */
async function listed(
  database: Database,
  owner: string,
  filter: DocumentFilter = {},
): Promise<ListedDocument[]> {
  await recoverSending(database, owner);
  return selectListed(database, owner, ...asked(filter));
}

function asked(filter: DocumentFilter): [condition: string, values: string[]] {
  const { type, contactId, conversationId, rootId, from, to, deleted } = filter;
  const given = Object.entries({
    'type =': type,
    'contact_id =': contactId,
    'conversation_id =': conversationId,
    'root_id =': rootId,
    'issue_date >=': from,
    'issue_date <=': to,
  }).flatMap(([comparison, value]) => (value ? { comparison, value } : []));
  const conditions = [
    `deleted_at IS ${deleted ? 'NOT NULL' : 'NULL'}`,
    ...given.map(({ comparison }, index) => `${comparison} $${index + 2}`),
  ];
  return [`${conditions.join(' AND ')} ORDER BY created_at DESC, id`, given.map(({ value }) => value)];
}

/** With the account and what never leaves the server. */
export async function raw(database: Database, owner: string, id: string): Promise<StoredDocument> {
  await recoverSending(database, owner, id);
  const [stored] = await selectDocuments(database, owner, 'id = $2', [id]);
  if (!stored) throw notFound();
  if (stored.document.deletedAt) {
    throw new DomainError('DOCUMENT_DELETED', 410, '单据已删除，请先在“已删除”列表中恢复');
  }
  return stored;
}

export async function get(database: Database, owner: string, id: string): Promise<TradeDocument> {
  return (await raw(database, owner, id)).document;
}

/** Deletes it, or brings it back as it was. */
async function setDeleted(
  database: Database,
  owner: string,
  id: string,
  deleted: boolean,
): Promise<TradeDocument> {
  requireOwner(owner);
  return retryTransaction(database, async (transaction) => {
    const stored = await lockDocument(transaction, owner, id);
    if (!stored) throw notFound();
    refuseWhileSending(database, stored.document, '单据正在发送，请稍后再操作');
    const { documentDeletedAt = now(), ...details } = stored.details;
    await updateDocument(transaction, stored, {
      details: deleted ? { ...details, documentDeletedAt } : details,
    });
    return { ...stored.document, deletedAt: deleted ? documentDeletedAt : null };
  });
}

async function voidDocument(database: Database, owner: string, id: string): Promise<TradeDocument> {
  await recoverSending(database, owner, id);
  await retryTransaction(database, async (transaction) => {
    const stored = await lockUsableDocument(transaction, owner, id);
    refuseWhileSending(database, stored.document, '单据正在发送，请稍后作废');
    await updateDocument(transaction, stored, { status: 'void' });
  });
  return get(database, owner, id);
}

function refuseWhileSending(database: Database, { id, status }: TradeDocument, message: string): void {
  if (status === 'sending' || isLive(database, id)) throw new DomainError('DOCUMENT_SENDING', 409, message);
}

const notFound = () => new DomainError('DOCUMENT_NOT_FOUND', 404, '单据不存在或无权访问');
