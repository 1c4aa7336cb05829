import { type AuthenticationCreds, type BinaryNode, getAllBinaryNodeChildren, type WAMessage } from 'baileys';
import { chatTime } from '../../db/chat-time.ts';
import { shouldIgnoreJid } from './addresses.ts';
import { messageOf, nothing } from './delivered-message.ts';
import { dropCopy, keepCopy, listCopies, messageCopyId, revivedMessage } from './kept-copies.ts';
import type { WhatsAppSocket } from './library.ts';
import { occurredAt } from './message-content.ts';
import type { Session } from './sessions.ts';

// The first message of a customer who clicked an advertisement comes without content, which only the phone has. The client
// library asks for it once, two seconds later, and has forgotten it when the connection breaks.

const DAY_MS = 86_400_000;
/** For so long the phone is asked, at each new connection. */
const LONGEST_MS = 14 * DAY_MS;

/** What is told of a message whose content only the phone has. */
export function absentMessageOf(stanza: BinaryNode, creds: AuthenticationCreds): WAMessage | null {
  const children = getAllBinaryNodeChildren(stanza);
  if (children.some(({ tag }) => tag === 'enc' || tag === 'plaintext')) return null;
  // What has a reason, such as a picture that can be seen once, is kept from linked devices for good.
  if (children.some(({ tag, attrs }) => tag === 'unavailable' && attrs.type)) return null;
  try {
    const item = messageOf(stanza, nothing, creds);
    return shouldIgnoreJid(item.key.remoteJid ?? '') ? null : item;
  } catch {
    // It makes no sense to the library either.
    return null;
  }
}

/** To be called before it is confirmed to WhatsApp. */
export async function keepAbsent(session: Session, item: WAMessage): Promise<void> {
  await keepCopy(session, 'absent-message', messageCopyId(item), item);
  session.absentMessages.set(item.key.id ?? '', item);
}

/** Asks the phone for what is still missing. To be called when the account has come online. */
export async function askForAbsent(session: Session, socket: WhatsAppSocket): Promise<void> {
  const { repository } = session.needs;
  for (const { id, open } of await listCopies<WAMessage>(session, 'absent-message')) {
    const item = revivedMessage(open());
    const { key } = item;
    const age = chatTime(session.shared.clock.now()) - Date.parse(occurredAt(item.messageTimestamp) ?? '');
    if (!(age < LONGEST_MS) || (await repository.findMessageByIdempotency(session.id, key.id))) {
      await dropCopy(session, 'absent-message', id);
      continue;
    }
    session.absentMessages.set(key.id ?? '', item);
    // A line that is gone asks no more. The next one does.
    const { remoteJid = null, fromMe = null, id: messageId = null } = key;
    socket.requestPlaceholderResend({ remoteJid, fromMe, id: messageId }, item).catch(() => {});
  }
}

/** The phone may leave out under which other address WhatsApp knows the sender. */
export function withKnownSender({ absentMessages }: Session, item: WAMessage): WAMessage {
  const known = absentMessages.get(item.key.id ?? '');
  if (!known || known.key.remoteJid !== item.key.remoteJid) return item;
  return { ...item, key: known.key, pushName: item.pushName ?? known.pushName ?? null };
}

/** Its content has come and is stored. */
export async function forgetAbsent(session: Session, { key }: WAMessage): Promise<void> {
  const known = session.absentMessages.get(key.id ?? '');
  if (!known) return;
  await dropCopy(session, 'absent-message', messageCopyId(known));
  session.absentMessages.delete(key.id ?? '');
}
