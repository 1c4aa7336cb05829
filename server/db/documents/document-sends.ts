import { randomUUID } from 'node:crypto';
import type { DocumentStatus, TradeDocument } from '../../../shared/documents/document-types.ts';
import { quotationExpiryMessage } from '../../../shared/documents/validity.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import { recordQuoteFact } from '../crm/followup-facts.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { retryTransaction } from '../engine/retry-transaction.ts';
import { hasReceipt } from '../messages/send-receipts.ts';
import { now, requireOwner } from '../records.ts';
import { get } from './document-records.ts';
import {
  type DocumentDetails,
  lockDocument,
  lockUsableDocument,
  notArrived,
  type StoredDocument,
  updateDocument,
} from './document-rows.ts';
import { alreadySending, liveSend } from './live-sends.ts';
import { settleRefused } from './refused-documents.ts';

/**
 * The road of a document into the chat. It is never sent twice, and counts as sent only with a receipt: one that may have
 * left stays `uncertain` until a receipt turns up or a person has looked.
 */
export const documentSends = {
  claimSend,
  sent,
  failed,
  uncertain,
  verifyNotSent,
  dispatchFor,
  assertDispatchActive,
};

/** The right to send a document: it ends with the request that asked for it. */
export interface DocumentDispatchPermit {
  id: string;
  attemptId: string;
  requestId: string;
}

/** Nothing of it may leave any more, be it for ever or until tomorrow. */
export function assertQuotationCurrent(document: TradeDocument, today: string): void {
  const message = quotationExpiryMessage(document, today);
  if (message) throw new DomainError('DOCUMENT_EXPIRED', 409, message);
}

/** Whether the document is now to be sent; false for one that the customer has. */
async function claimSend(database: Database, owner: string, id: string, today: string): Promise<boolean> {
  requireOwner(owner);
  return retryTransaction(database, async (transaction) => {
    const stored = await lockUsableDocument(transaction, owner, id);
    const { document, details } = stored;
    assertQuotationCurrent(document, today);
    if (document.status === 'sent') return false;
    refuseClaim(document);
    const { documentSendVerifiedNotSent: _, documentSendAttempt: earlier, ...others } = details;
    const { id: attemptId, startedAt } = earlier ?? { id: randomUUID(), startedAt: now() };
    const documentSendAttempt = { id: attemptId, startedAt, clientMessageId: id };
    await updateDocument(transaction, stored, {
      status: 'sending',
      details: { ...others, documentSendAttempt },
    });
    return true;
  });
}

function refuseClaim({ status, canRetry }: TradeDocument): void {
  if (status === 'uncertain' || (status === 'failed' && !canRetry)) {
    const message = '发送结果尚未核实，请先检查原聊天中的摘要和 PDF，核实均未发出后再重试';
    throw new DomainError('DOCUMENT_DELIVERY_UNCERTAIN', 409, message);
  }
  if (status === 'sending') throw alreadySending();
  if (status === 'void') throw new DomainError('DOCUMENT_VOID', 409, '已作废单据不可发送');
}

/** Notes how a send ended, unless that has been settled meanwhile. */
function conclude(
  database: Database,
  owner: string,
  id: string,
  outcome: (stored: StoredDocument) => {
    status: DocumentStatus;
    messageId?: string | null;
    details?: DocumentDetails;
  },
  then?: (transaction: DatabaseTransaction) => Promise<void>,
): Promise<void> {
  requireOwner(owner);
  return retryTransaction(database, async (transaction) => {
    const stored = await lockDocument(transaction, owner, id);
    if (stored?.document.status !== 'sending') return;
    await updateDocument(transaction, stored, outcome(stored));
    await then?.(transaction);
  });
}

function sent(database: Database, owner: string, id: string, messageId: string): Promise<void> {
  return conclude(
    database,
    owner,
    id,
    () => ({ status: 'sent', messageId }),
    async (transaction) => {
      await recordQuoteFact(transaction, id, messageId);
      // The channel may have refused it in this moment.
      await settleRefused(transaction, messageId);
    },
  );
}

/** Nothing was handed on, or the channel has refused the message: it can be sent again at once. */
function failed(
  database: Database,
  owner: string,
  id: string,
  messageId: string | null = null,
): Promise<void> {
  return conclude(database, owner, id, ({ details }) => ({ ...notArrived(details), messageId }));
}

function uncertain(
  database: Database,
  owner: string,
  id: string,
  messageId: string | null = null,
): Promise<void> {
  return conclude(database, owner, id, () => ({ status: 'uncertain', messageId }));
}

/** Lets a document be sent again, on the word of a person who has looked into the chat. */
async function verifyNotSent(
  database: Database,
  owner: string,
  id: string,
  reason: string,
): Promise<TradeDocument> {
  requireOwner(owner);
  const note = reason.trim();
  if (note.length < 10) {
    const message = '请记录核对原聊天中摘要和 PDF 均未发出的依据（至少 10 字）';
    throw new DomainError('DOCUMENT_VERIFICATION_REQUIRED', 422, message);
  }
  await retryTransaction(database, async (transaction) => {
    const stored = await lockDocument(transaction, owner, id);
    assertVerifiable(stored);
    await refuseWithReceipt(transaction, stored);
    const { document, details } = stored;
    const verification = {
      attempt: details.documentSendAttempt ?? null,
      messageId: document.messageId,
      note,
      verifiedAt: now(),
      verifiedBy: owner,
    };
    await updateDocument(transaction, stored, {
      status: 'failed',
      details: {
        ...details,
        documentSendVerifiedNotSent: true,
        documentSendVerifications: [...(details.documentSendVerifications ?? []), verification],
      },
    });
  });
  return get(database, owner, id);
}

export function assertVerifiable(stored: StoredDocument | undefined): asserts stored {
  const status = stored?.document.status;
  if (status !== 'uncertain' && status !== 'failed') {
    throw new DomainError('DOCUMENT_VERIFICATION_STATE', 409, '当前发送状态不能标记为未发出');
  }
}

async function refuseWithReceipt(
  transaction: DatabaseTransaction,
  { document, accountId }: StoredDocument,
): Promise<void> {
  const { rows } = await transaction.query<{ status: string; providerMessageId: string | null }>(
    `SELECT status, provider_message_id AS "providerMessageId" FROM messages
     WHERE account_id = $1 AND conversation_id = $2 AND client_message_id = $3 AND direction = 'outbound' FOR UPDATE`,
    [accountId, document.conversationId, document.id],
  );
  if (rows.some((message) => hasReceipt({ ...message, accountId, clientMessageId: document.id }))) {
    throw new DomainError('DOCUMENT_RECEIPT_EXISTS', 409, '已有渠道回执，不能标记为未发出');
  }
}

/** What the send queue asks before a message leaves. Nothing for one that is no document. */
async function dispatchFor(
  database: Database,
  owner: string,
  accountId: string,
  conversationId: string,
  clientMessageId: string,
  expected?: DocumentDispatchPermit,
): Promise<DocumentDispatchPermit | undefined> {
  const id = expected?.id ?? clientMessageId;
  const { rows } = await database.query<{ isHere: unknown; status: DocumentStatus; details: string }>(
    `SELECT d.status, d.private_json AS details,
       CASE WHEN d.owner_user_id = $2 AND a.owner_user_id = $2 AND d.account_id = $3 AND c.account_id = $3
         AND d.conversation_id = $4 THEN 1 ELSE 0 END AS "isHere"
     FROM workbench_documents d
     LEFT JOIN channel_accounts a ON a.id = d.account_id
     LEFT JOIN conversations c ON c.id = d.conversation_id
     WHERE d.id = $1`,
    [id, owner, accountId, conversationId],
  );
  const [row] = rows;
  if (!row && !expected) return undefined;
  const { documentSendAttempt: attempt, documentDeletedAt }: DocumentDetails = JSON.parse(
    row?.details ?? '{}',
  );
  const requestId = liveSend(database, id)?.requestId;
  const isAllowed =
    Number(row?.isHere) === 1 &&
    row?.status === 'sending' &&
    !documentDeletedAt &&
    id === clientMessageId &&
    attempt?.clientMessageId === clientMessageId;
  if (!isAllowed || !requestId) throw blocked('单据发送许可已失效，请核查后显式重试');
  if (expected && (expected.attemptId !== attempt.id || expected.requestId !== requestId)) {
    throw blocked('单据发送许可已失效，请核查后显式重试');
  }
  return { id, attemptId: attempt.id, requestId };
}

/** The last look before the channel is called, without waiting. */
function assertDispatchActive(database: Database, { id, requestId }: DocumentDispatchPermit): void {
  const send = liveSend(database, id);
  if (send?.requestId !== requestId) throw blocked('单据发送请求已结束，请核查后显式重试');
  send.assertCurrent();
}

const blocked = (message: string) => new DomainError('DOCUMENT_DISPATCH_BLOCKED', 409, message);
