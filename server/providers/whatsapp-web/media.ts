import { proto, type WAMessage } from 'baileys';
import { DomainError } from '../../../shared/domain-error.ts';
import type { Message } from '../../../shared/types.ts';
import { errorTypeOf } from '../../../tools/error-code.ts';
import { chatTime } from '../../db/chat-time.ts';
import { SHARED_PREFERENCES } from '../../db/records.ts';
import { isProxiedHost } from '../../network/proxy-service.ts';
import { requireAddress } from '../send-once.ts';
import { whatsAppLibrary } from './library.ts';
import { type Attachment, attachmentOf } from './message-content.ts';
import { addressesOf } from './outgoing-addresses.ts';
import type { Session } from './sessions.ts';

const MAX_INCOMING_MEDIA_BYTES = 25 * 1024 * 1024;
const DOWNLOAD_LIMIT_MS = 20_000;
const DAY_MS = 86_400_000;
const FILE_HOSTS = ['whatsapp.net', 'whatsapp.com'];

/** Fetches an incoming attachment when its turn comes, if the owner keeps attachments at all. */
export function queueDownload(
  session: Session,
  item: WAMessage,
  message: Message,
  attachment: Attachment,
): void {
  const { singly, downloads } = session.shared;
  if (session.isOffline || downloads.has(message.id)) return;
  downloads.add(message.id);
  void singly
    .run('downloads', () => download(session, item, message, attachment))
    .catch((error) => {
      if (session.shared.isClosing) return;
      const facts = { accountId: session.id, messageId: message.id, errorType: errorTypeOf(error) };
      session.needs.logger.warn(facts, 'Incoming attachment download failed');
      const text = '附件下载失败，请检查代理网络或让对方重发；附件上限 25MB';
      session.report('media.download', new Error(text));
    })
    .finally(() => downloads.delete(message.id));
}

async function download(
  session: Session,
  item: WAMessage,
  message: Message,
  attachment: Attachment,
): Promise<void> {
  const { id } = message;
  const { repository, media } = session.needs;
  const account = session.isOffline ? null : await repository.accountOfAnyOwner(session.id);
  if (!account) return;
  const { mode, days } = await repository.getMediaRetentionPolicy(account.ownerUserId ?? SHARED_PREFERENCES);
  if (mode !== 'days' || days <= 0) return;

  if (attachment.sizeBytes > MAX_INCOMING_MEDIA_BYTES) throw tooLarge();
  const bytes = await fetchBytes(session, item);
  const isWanted = async () => {
    const current = await repository.messageOfAnyOwner(id);
    return current !== null && !current.revokedAt && !current.media?.available;
  };
  if (session.isOffline || !(await isWanted())) return;

  let kept = message;
  const isKept = await media.keep(bytes, attachment.fileName, async (storageKey) => {
    await repository.updateMessageMediaMetadata(id, { ...attachment, sizeBytes: bytes.length });
    const expiresAt = new Date(chatTime(session.shared.clock.now()) + days * DAY_MS).toISOString();
    kept = await repository.updateMessageMediaStorage(account.ownerUserId, id, storageKey, expiresAt);
    return !kept.revokedAt && kept.media?.available === true;
  });
  if (isKept) session.needs.publish('message.media.updated', session.id, kept);
}

async function fetchBytes(session: Session, item: WAMessage): Promise<Buffer> {
  const attachment = attachmentOf(item.message);
  if (!attachment) throw new Error('The message has no attachment');
  refuseForeignHost(attachment.file);
  const { socket, way, shared } = session;
  const message = { ...item, message: attachment.message };
  const stream = await whatsAppLibrary.download(message, {
    ...way,
    signal: AbortSignal.any([shared.closing.signal, AbortSignal.timeout(DOWNLOAD_LIMIT_MS)]),
    reupload: socket?.ws.isOpen ? socket.updateMediaMessage : undefined,
  });
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of stream) {
    size += chunk.length;
    // Leaving the loop ends the download.
    if (size > MAX_INCOMING_MEDIA_BYTES) throw tooLarge();
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

/** The sender writes the address. Only WhatsApp's own servers are asked, and nothing of this network. */
function refuseForeignHost({
  url,
  directPath,
}: Pick<proto.Message.IImageMessage, 'url' | 'directPath'>): void {
  const isForeign = url && !(url.startsWith('https:') && isProxiedHost(url, FILE_HOSTS));
  // The library puts the path right behind the host's name.
  if (isForeign || (directPath && !directPath.startsWith('/'))) throw new Error('Unexpected attachment host');
}

function tooLarge(): Error {
  return new Error('Incoming attachment exceeds 25MB');
}

/** Asks the phone for the message again; its attachment is then fetched like that of a new one. */
export async function recoverMedia(session: Session, messageId: string): Promise<void> {
  const { repository } = session.needs;
  const refuse = (text: string) => new DomainError('MEDIA_NOT_RECOVERABLE', 409, text);
  const socket = session.onlineSocket;
  if (!socket) throw refuse('账号离线，请连接后重试');
  const message = await repository.messageOfAnyOwner(messageId);
  if (message?.accountId !== session.id || !message.providerMessageId || message.revokedAt) {
    throw refuse('附件消息不可恢复');
  }
  if (!['image', 'video', 'audio', 'file'].includes(message.messageType)) throw refuse('此消息没有附件');
  const conversation = await repository.conversationOfAnyOwner(message.conversationId);
  if (conversation?.accountId !== session.id) throw refuse('附件与账号不匹配');
  await requireAddress(repository, conversation);

  const key = { id: message.providerMessageId, fromMe: message.direction === 'outbound' };
  session.recovering.add(message.providerMessageId);
  // The phone knows the chat by one of them, and says nothing to the other.
  for (const remoteJid of await addressesOf(session, socket, conversation.providerConversationId)) {
    await socket.sendPeerDataOperationMessage({
      peerDataOperationRequestType: proto.Message.PeerDataOperationRequestType.PLACEHOLDER_MESSAGE_RESEND,
      placeholderMessageResendRequest: [{ messageKey: { ...key, remoteJid } }],
    });
  }
}
