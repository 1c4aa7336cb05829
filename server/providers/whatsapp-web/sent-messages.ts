import { proto } from 'baileys';
import { openValue, sealValue } from '../whatsapp-web-auth-store.ts';
import type { Session } from './sessions.ts';

// A customer's phone that can't read a message asks for it again, perhaps days later. A text stands in its row. Of all else,
// what was sent is kept with the login, sealed like that: it holds the key to the file.

const KIND = 'sent-message';
/** So long WhatsApp keeps messages and files for a phone that is switched off. */
const KEPT_DAYS = 30;
const MOST_KEPT = 1000;
const DAY_MS = 86_400_000;

/** Without a copy the message can only not be sent again. */
export async function keepSentMessage(session: Session, id: string, message: proto.IMessage): Promise<void> {
  const { repository, encryption } = session.needs;
  const bytes = Buffer.from(proto.Message.encode(message).finish());
  const since = new Date(Date.now() - KEPT_DAYS * DAY_MS).toISOString();
  const write = async () => {
    await repository.setSessionValue(session.id, KIND, id, sealValue(encryption, bytes));
    await repository.trimSessionValues(session.id, KIND, { most: MOST_KEPT, since });
  };
  await session.writeLogin(write).catch(() => {});
}

export async function forgetSentMessage(session: Session, id: string): Promise<void> {
  const forget = () => session.needs.repository.deleteSessionValue(session.id, KIND, id);
  await session.writeLogin(forget).catch(() => {});
}

/** Nothing for one that was withdrawn. */
export async function sentMessage(session: Session, id: string): Promise<proto.IMessage | undefined> {
  const { repository, encryption } = session.needs;
  const message = await repository.findMessageByIdempotency(session.id, id);
  if (message && (message.direction !== 'outbound' || message.revokedAt)) return undefined;
  const kept = await repository.getSessionValue(session.id, KIND, id);
  if (kept !== null) return proto.Message.decode(openValue<Buffer>(encryption, kept));
  return message?.messageType === 'text' ? { extendedTextMessage: { text: message.body } } : undefined;
}
