import { createHash } from 'node:crypto';
import { proto, type WAMessage } from 'baileys';
import { openValue, sealValue } from '../whatsapp-web-auth-store.ts';
import type { Session } from './sessions.ts';

// WhatsApp delivers a message once. Until it is stored, a sealed copy lies with the account's login and is taken up again
// after a failure or a restart. What else has to outlast a restart lies there too.

type CopyKind =
  'inbound-replay' | 'history-replay' | 'history-file' | 'absent-message' | 'message-secret' | 'sent-message';

/** So long WhatsApp keeps messages and files for a phone that is switched off. */
const KEPT_DAYS = 30;
const MOST_KEPT = 1000;
const DAY_MS = 86_400_000;

export interface KeptMessage {
  item: WAMessage;
  /** Nothing that the user has yet to read. */
  historical: boolean;
  /** Part of what the phone hands over of earlier chats, which the user can call off. */
  isFromHistory?: boolean;
}

export function messageCopyId({ key }: WAMessage): string {
  return createHash('sha256').update(`${key.remoteJid}:${key.id}`).digest('hex');
}

export async function keepCopy(
  session: Session,
  kind: CopyKind,
  id: string,
  content: unknown,
): Promise<void> {
  await writeCopy(session, kind, id, sealCopy(session, content));
}

/** For what may be asked for one day, or never: the oldest make room. */
export async function keepForAWhile(
  session: Session,
  kind: CopyKind,
  id: string,
  content: unknown,
): Promise<void> {
  await keepCopy(session, kind, id, content);
  const since = new Date(Date.now() - KEPT_DAYS * DAY_MS).toISOString();
  const { repository } = session.needs;
  await session.writeLogin(() => repository.trimSessionValues(session.id, kind, { most: MOST_KEPT, since }));
}

export async function readCopy<Content>(
  { id: accountId, needs }: Session,
  kind: CopyKind,
  id: string,
): Promise<Content | null> {
  const sealed = await needs.repository.getSessionValue(accountId, kind, id);
  return sealed === null ? null : openValue<Content>(needs.encryption, sealed);
}

/** Fails for the rare message that is nested so deep that it has no text form. */
export function sealCopy({ needs }: Session, content: unknown): string {
  return sealValue(needs.encryption, content);
}

export function writeCopy(session: Session, kind: CopyKind, id: string, sealed: string): Promise<void> {
  const { repository } = session.needs;
  return session.writeLogin(() => repository.setSessionValue(session.id, kind, id, sealed));
}

export function dropCopy(session: Session, kind: CopyKind, id: string): Promise<void> {
  const { repository } = session.needs;
  return session.writeLogin(() => repository.deleteSessionValue(session.id, kind, id));
}

/** The oldest first. Each is opened only when it is asked for. */
export async function listCopies<Content>(session: Session, kind: CopyKind) {
  const { repository, encryption } = session.needs;
  const copies = await repository.listSessionValues(session.id, kind);
  return copies.map(({ keyId, cipherText }) => ({
    id: keyId,
    open: () => openValue<Content>(encryption, cipherText),
  }));
}

/** The library's messages lose their numbers and bytes on the way through JSON; the protocol knows what they were. */
export function revivedMessage(stored: WAMessage): WAMessage {
  return Object.assign(proto.WebMessageInfo.fromObject(stored), { key: stored.key });
}
