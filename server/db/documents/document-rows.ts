import { safeDocumentPayload } from '../../../shared/documents/document-payload.ts';
import type {
  DocumentStatus,
  DocumentType,
  TradeDocument,
} from '../../../shared/documents/document-types.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import { fitsTextColumn } from '../../../shared/settings/workbench-settings.ts';
import { insertRow, updateRow } from '../engine/conditional-writes.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import type { SqlValue } from '../engine/parameter-values.ts';
import { deletedAt, documentFacts } from './document-facts.ts';

/** One document, from its first send on. All attempts share the id of the chat message, so that it arrives once. */
interface SendAttempt {
  id: string;
  startedAt: string;
  clientMessageId: string;
  /** The customer has nothing of it: it ended before anything was handed on, or the channel refused it. */
  notDispatched?: true;
}

/** A user looked into the chat and found that nothing had left. */
interface SendVerification {
  attempt: SendAttempt | null;
  messageId: string | null;
  note: string;
  verifiedAt: string;
  verifiedBy: string;
}

/** What is kept beside a document and never leaves the server: the store's own notes, and what its prices rest on. */
export interface DocumentDetails {
  createdBy?: string;
  documentDeletedAt?: string;
  documentSendAttempt?: SendAttempt;
  documentSendVerifiedNotSent?: true;
  documentSendVerifications?: SendVerification[];
  /**
   * Where the buyer's name is from: what was known of the customer, a correction, which counts for their next documents too, or
   * somebody else who was named for this sale. Earlier programs didn't note it.
   */
  buyerFrom?: 'customer' | 'correction' | 'designation';
  /** Which request of a client made it, so that a repeated one makes no second document. */
  conversionRequest?: ConversionRequest;
  [other: string]: unknown;
}

export interface ConversionRequest {
  key: string;
  /** Of all that was asked for. */
  hash: string;
}

export interface StoredDocument {
  document: TradeDocument;
  accountId: string;
  details: DocumentDetails;
}

interface DocumentRow {
  id: string;
  type: DocumentType;
  number: string;
  revision: number;
  root_id: string;
  parent_id: string | null;
  quote_id: string;
  contact_id: string;
  conversation_id: string;
  account_id: string;
  payload_json: string;
  private_json: string;
  status: DocumentStatus;
  message_id: string | null;
  created_at: string;
}

/** The owner's documents that fit a condition, whose parameters begin at `$2`. */
export async function selectDocuments(
  handle: DatabaseTransaction,
  owner: string,
  condition: string,
  values: SqlValue[],
): Promise<StoredDocument[]> {
  const { rows } = await handle.query<DocumentRow>(
    `SELECT id, type, number, revision, root_id, parent_id, quote_id, contact_id, conversation_id, account_id,
       payload_json, private_json, status, message_id, created_at
     FROM workbench_documents WHERE owner_user_id = $1 AND ${condition}`,
    [owner, ...values],
  );
  return rows.map(fromRow);
}

function fromRow(row: DocumentRow): StoredDocument {
  const details: DocumentDetails = JSON.parse(row.private_json);
  const attempt = details.documentSendAttempt;
  const isReleased = details.documentSendVerifiedNotSent === true || attempt?.notDispatched === true;
  return {
    accountId: row.account_id,
    details,
    document: {
      id: row.id,
      type: row.type,
      number: row.number,
      revision: Number(row.revision),
      rootId: row.root_id,
      parentId: row.parent_id,
      quoteId: row.quote_id,
      contactId: row.contact_id,
      conversationId: row.conversation_id,
      accountId: row.account_id,
      status: row.status,
      messageId: row.message_id,
      createdAt: row.created_at,
      canRetry: row.status === 'failed' && isReleased,
      ...(attempt && { sendAttempt: { id: attempt.id, startedAt: attempt.startedAt } }),
      deletedAt: details.documentDeletedAt ?? null,
      createdBy: details.createdBy ?? '',
      payload: safeDocumentPayload(JSON.parse(row.payload_json)),
    },
  };
}

/** Keeps the document as it is until the transaction ends. */
export async function lockDocument(
  transaction: DatabaseTransaction,
  owner: string,
  id: string,
): Promise<StoredDocument | undefined> {
  const [stored] = await selectDocuments(transaction, owner, 'id = $2 FOR UPDATE', [id]);
  return stored;
}

/** The same for one that is to be used: it has to be there. */
export async function lockUsableDocument(
  transaction: DatabaseTransaction,
  owner: string,
  id: string,
): Promise<StoredDocument> {
  const stored = await lockDocument(transaction, owner, id);
  if (!stored) throw new DomainError('DOCUMENT_NOT_FOUND', 404, '单据不存在');
  if (stored.document.deletedAt) throw new DomainError('DOCUMENT_DELETED', 410, '单据已删除，请先恢复');
  return stored;
}

/** Changes a document that the transaction has locked. */
export async function updateDocument(
  transaction: DatabaseTransaction,
  { document, details }: StoredDocument,
  changes: { status?: DocumentStatus; messageId?: string | null; details?: DocumentDetails },
): Promise<void> {
  const { status = document.status, messageId = document.messageId } = changes;
  const kept = changes.details ?? details;
  await updateRow(transaction, 'workbench_documents', document.id, {
    status,
    message_id: messageId,
    private_json: JSON.stringify(kept),
    deleted_at: deletedAt(kept),
  });
}

/** What becomes of a document of which the customer has nothing: it can be sent again at once. */
export function notArrived({ documentSendAttempt: attempt, ...details }: DocumentDetails) {
  const documentSendAttempt = attempt && { ...attempt, notDispatched: true as const };
  return {
    status: 'failed' as const,
    details: { ...details, ...(documentSendAttempt && { documentSendAttempt }) },
  };
}

export type NewDocument = Omit<
  TradeDocument,
  'accountId' | 'status' | 'messageId' | 'createdAt' | 'canRetry' | 'sendAttempt' | 'deletedAt' | 'createdBy'
>;

/** The one writer of new documents. None inherits what became of the document that it was made from. */
export async function insertDocument(
  transaction: DatabaseTransaction,
  owner: string,
  document: NewDocument,
  accountId: string,
  details: DocumentDetails,
): Promise<void> {
  const payload = safeDocumentPayload(document.payload);
  if (!fitsTextColumn(payload)) {
    throw new DomainError('DOCUMENT_TOO_LARGE', 422, '单据内容过长，请缩短规格或拆分单据');
  }
  const {
    documentSendAttempt: _attempt,
    documentSendVerifiedNotSent: _release,
    documentSendVerifications: _verifications,
    ...inherited
  } = details;
  const kept = { ...inherited, createdBy: owner };
  await insertRow(transaction, 'workbench_documents', {
    id: document.id,
    owner_user_id: owner,
    type: document.type,
    number: document.number,
    revision: document.revision,
    root_id: document.rootId,
    parent_id: document.parentId,
    quote_id: document.quoteId,
    contact_id: document.contactId,
    conversation_id: document.conversationId,
    account_id: accountId,
    payload_json: JSON.stringify(payload),
    private_json: JSON.stringify(kept),
    status: 'draft',
    created_at: new Date().toISOString(),
    ...documentFacts(payload, kept),
  });
}
