import { jidDecode, proto, type WAMessageKey } from 'baileys';
import { dropCopy, keepForAWhile, readCopy } from './kept-copies.ts';
import { whatsAppLibrary } from './library.ts';
import type { Session } from './sessions.ts';

// A customer's phone that can't read a message asks for it again, perhaps days later. A text stands in its row. Of all else,
// what was sent is kept with the login, sealed like that: it holds the key to the file.

/** Without a copy the message can only not be sent again. */
export async function keepSentMessage(session: Session, id: string, message: proto.IMessage): Promise<void> {
  const bytes = Buffer.from(proto.Message.encode(message).finish());
  await keepForAWhile(session, 'sent-message', id, bytes).catch(() => {});
}

export async function forgetSentMessage(session: Session, id: string): Promise<void> {
  await dropCopy(session, 'sent-message', id).catch(() => {});
}

/**
 * What the library sends to a phone that asks for a message again. A computer is answered here, behind the library's own work, which
 * renews the keys of whoever asks and hears nobody more than five times.
 */
export async function messageToRepeat(
  session: Session,
  key: WAMessageKey,
): Promise<proto.IMessage | undefined> {
  const { id, remoteJid: chat, participant: device } = key;
  // The library also looks for events here, by what customers say of them: they could name any device.
  if (!id || !chat || !device || key instanceof proto.MessageKey) return undefined;
  const { socket, askedAgain } = session;
  const isComputer = Boolean(jidDecode(device)?.device);
  // What a customer's own phone can't read has not reached them.
  if (isComputer || device !== chat) askedAgain.add(id);
  if (!isComputer) return sentMessage(session, id);
  const answer = async () => {
    const message = await sentMessage(session, id);
    if (message && socket) await whatsAppLibrary.sendAgain(socket, message, { messageId: id, chat, device });
  };
  socket?.receiptMutex.mutex(answer).catch(() => {});
  return undefined;
}

/** Nothing for one that was withdrawn. */
async function sentMessage(session: Session, id: string): Promise<proto.IMessage | undefined> {
  const message = await session.needs.repository.findMessageByIdempotency(session.id, id);
  if (message && (message.direction !== 'outbound' || message.revokedAt)) return undefined;
  const kept = await readCopy<Buffer>(session, 'sent-message', id);
  if (kept) return proto.Message.decode(kept);
  return message?.messageType === 'text' ? { extendedTextMessage: { text: message.body } } : undefined;
}
