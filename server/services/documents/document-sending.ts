import { join } from 'node:path';
import type { Logger } from 'pino';
import { documentSummary } from '../../../shared/documents/document-summary.ts';
import { isFormal, type TradeDocument } from '../../../shared/documents/document-types.ts';
import { documentMissingInfo } from '../../../shared/documents/missing-information.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import { confirmedSend, sendStateText } from '../../../shared/messages/send-state.ts';
import { heldBackCodes } from '../../../shared/sending/held-back.ts';
import type { Conversation, Message } from '../../../shared/types.ts';
import { applicationRoot } from '../../../tools/runtime/roots.ts';
import type { DocumentRepository } from '../../db/documents/document-repository.ts';
import { assertQuotationCurrent, assertVerifiable } from '../../db/documents/document-sends.ts';
import type { Repository } from '../../db/repository.ts';
import type { ProviderManager } from '../../providers/provider-manager.ts';
import { requireAddress } from '../../providers/send-once.ts';
import { noAddress, wasRefused } from '../../providers/send-outcome.ts';
import type { ProductImageStore } from '../products/product-image-store.ts';
import type { SendProtection } from '../sending/send-protection.ts';
import { renderDocumentPdf } from './pdf/document-pdf.ts';

export interface DocumentSendingNeeds {
  documents: DocumentRepository;
  repository: Pick<
    Repository,
    'getConversation' | 'getAccount' | 'findMessageByIdempotency' | 'isAddressOfAnother'
  >;
  channels: Pick<ProviderManager, 'sendMedia' | 'requireFreeWords'>;
  queue: Pick<SendProtection, 'releaseVerifiedNotSent'>;
  productImages: Pick<ProductImageStore, 'read'>;
  documentToday: () => string;
  logger: Pick<Logger, 'warn'>;
}

/** The file of a document. A picture that is gone is left out. */
export async function render(
  { productImages, logger }: Pick<DocumentSendingNeeds, 'productImages' | 'logger'>,
  owner: string,
  document: TradeDocument,
): Promise<Buffer> {
  try {
    const ids = new Set(document.payload.lines.map(({ mainImage }) => mainImage).filter(Boolean));
    const pictures = await Promise.all(
      Array.from(ids, async (id) => [id, await productImages.read(owner, id)] as const),
    );
    const found = pictures.flatMap(([id, bytes]) => (bytes ? [[id, bytes] as const] : []));
    return await renderDocumentPdf(document, join(applicationRoot, 'resources'), new Map(found));
  } catch (error) {
    if (error instanceof DomainError) throw error;
    logger.warn({ event: 'document_pdf_failed', ...kindOf(error) }, 'a document could not be drawn');
    const message = 'PDF 生成失败，请确认随软件安装的 Noto 字体完整，或拆分较长单据后重试';
    throw new DomainError('DOCUMENT_PDF_FAILED', 503, message);
  }
}

/** For the log: the text of an error may hold what nobody else should read. */
function kindOf(error: unknown) {
  const { name, code } = error as { name?: string; code?: string };
  return { errorType: name, code };
}

/**
 * Sends a document into its chat, and ends when that has settled: the queue lets it leave only while this runs. One that
 * the customer has is not sent again.
 */
export async function sendDocument(
  needs: DocumentSendingNeeds,
  owner: string,
  id: string,
): Promise<TradeDocument> {
  const { documents, repository, documentToday } = needs;
  const { document, accountId } = await documents.raw(owner, id);
  const assertCurrent = () => assertQuotationCurrent(document, documentToday());
  assertCurrent();
  const { type, payload } = document;
  if (isFormal(type) && documentMissingInfo({ ...payload, type }).length > 0) {
    const message = '正式单据发送前请补齐待确认信息；收款方式可填写信用证，或明确银行资料另行提供';
    throw new DomainError('DOCUMENT_INFO_REQUIRED', 422, message);
  }
  const conversation = await repository.getConversation(owner, document.conversationId);
  // No check of the chat by a person could ever let it leave from there.
  if (conversation) await requireAddress(repository, conversation);
  documents.beginSend(id, assertCurrent);
  try {
    const isClaimed = await documents.claimSend(owner, id, documentToday());
    if (isClaimed) await deliver(needs, owner, document, accountId);
    return await documents.get(owner, id);
  } finally {
    documents.endSend(id);
  }
}

/** Refusals that say why the customer has nothing: its turn came too late, or it can't leave from or to there. */
const keptHere: ReadonlySet<string> = new Set([
  'DOCUMENT_EXPIRED',
  'TEMPLATE_REQUIRED',
  ...heldBackCodes,
  ...noAddress,
]);

async function deliver(
  needs: DocumentSendingNeeds,
  owner: string,
  document: TradeDocument,
  accountId: string,
): Promise<void> {
  const { documents, repository, channels, queue } = needs;
  const { id } = document;
  let conversation: Conversation | null;
  let pdf: Buffer;
  try {
    conversation = await repository.getConversation(owner, document.conversationId);
    if (!conversation) throw new DomainError('CONVERSATION_NOT_FOUND', 404, '客户会话不存在或无权访问');
    await channels.requireFreeWords(accountId, document.conversationId);
    pdf = await render(needs, owner, document);
    // The attempt that the channel refused still waits for the user there.
    if (document.canRetry) await queue.releaseVerifiedNotSent(owner, accountId, id);
  } catch (error) {
    await documents.failed(owner, id);
    throw error;
  }
  let message: Message | null = null;
  try {
    message = await sendFile(needs, owner, document, conversation, pdf);
    if (confirmedSend(message)) return await documents.sent(owner, id, message.id);
  } catch (error) {
    if (error instanceof DomainError && keptHere.has(error.code)) {
      await documents.failed(owner, id);
      throw error;
    }
    const event = { event: 'document_send_unconfirmed', documentId: id, ...kindOf(error) };
    needs.logger.warn(event, 'a document may not have arrived');
  }
  message ??= await repository.findMessageByIdempotency(accountId, null, id).catch(() => null);
  if (message && wasRefused(message)) {
    await documents.failed(owner, id, message.id);
    throw new DomainError('SEND_FAILED', 422, sendStateText('failed'));
  }
  await documents.uncertain(owner, id, message?.id);
  const refusal = '发送结果未确认，请核对原聊天中的摘要和 PDF；核实均未发出后才可重试';
  throw new DomainError('DOCUMENT_DELIVERY_UNCERTAIN', 409, refusal);
}

/** The document's own id names the message, so that it stays one however often it is asked for. */
async function sendFile(
  { repository, channels }: DocumentSendingNeeds,
  owner: string,
  document: TradeDocument,
  conversation: Conversation,
  pdf: Buffer,
): Promise<Message> {
  const account = await repository.getAccount(owner, conversation.accountId);
  if (account?.status !== 'connected') {
    throw new DomainError('ACCOUNT_OFFLINE', 409, '请先连接 WhatsApp 账号');
  }
  return channels.sendMedia({
    accountId: account.id,
    conversationId: conversation.id,
    clientMessageId: document.id,
    kind: 'file',
    fileName: `${document.number}.pdf`,
    mimeType: 'application/pdf',
    buffer: pdf,
    caption: documentSummary(document),
  });
}

/** Lets a document be sent again once a person has seen that it is not in the chat, and has written down why. */
export async function verifyDocumentNotSent(
  { documents, queue }: Pick<DocumentSendingNeeds, 'documents' | 'queue'>,
  owner: string,
  id: string,
  note: string,
): Promise<TradeDocument> {
  const stored = await documents.raw(owner, id);
  assertVerifiable(stored);
  await queue.releaseVerifiedNotSent(owner, stored.accountId, id);
  return documents.verifyNotSent(owner, id, note);
}
