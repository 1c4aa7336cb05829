import { proto } from 'baileys';
import { dropCopy, keepForAWhile, readCopy } from './kept-copies.ts';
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

/** Nothing for one that was withdrawn. */
export async function sentMessage(session: Session, id: string): Promise<proto.IMessage | undefined> {
  const message = await session.needs.repository.findMessageByIdempotency(session.id, id);
  if (message && (message.direction !== 'outbound' || message.revokedAt)) return undefined;
  const kept = await readCopy<Buffer>(session, 'sent-message', id);
  if (kept) return proto.Message.decode(kept);
  return message?.messageType === 'text' ? { extendedTextMessage: { text: message.body } } : undefined;
}
