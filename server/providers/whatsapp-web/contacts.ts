import { setImmediate } from 'node:timers/promises';
import { isLidUser } from 'baileys';
import { isNameless } from '../../../shared/contacts/chat-address.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import { type Contact, isE164PhoneNumber } from '../../../shared/types.ts';
import { endsWithin } from '../../../tools/clock.ts';
import type { ContactSync } from '../channel-provider.ts';
import { notConnected } from '../send-once.ts';
import {
  askWhoHas,
  noteNumberOfHidden,
  phoneFromJid,
  phoneJidFromCandidates,
  resolvePhoneJid,
  shouldIgnoreJid,
} from './addresses.ts';
import type { WhatsAppSocket } from './library.ts';
import type { KnownContact, Session } from './sessions.ts';

const LOOKUP_LIMIT_MS = 8000;

/** Writes to an account's contacts follow one another. A failure is shown, and fails a refresh under way. */
export function writeContacts<Result>(session: Session, write: () => Promise<Result>): Promise<Result> {
  return session.shared.contacts.run(session.id, async () => {
    try {
      return await write();
    } catch (error) {
      if (session.contactSync) session.contactSync.error ??= error;
      session.report('contacts.persist', error);
      throw error;
    }
  });
}

/** Stores the contacts that have a phone number; the others wait until theirs is known. */
export async function storeContacts(session: Session, contacts: Partial<KnownContact>[]): Promise<void> {
  for (const { id, ...facts } of contacts) {
    if (id && !shouldIgnoreJid(id)) await storeContact(session, { id, ...facts });
  }
}

/** Nothing for a contact whose number is not known yet. */
export async function storeContact(session: Session, given: KnownContact): Promise<Contact | undefined> {
  // A phone knows thousands, and other requests want their turn.
  await setImmediate();
  const { repository, publish } = session.needs;
  const lid = [given.id, given.lid].find((jid) => jid && isLidUser(jid));
  const contact = merged(given, lid ? session.hiddenContacts.get(lid) : undefined);

  let jid = phoneJidFromCandidates(contact.phoneNumber, contact.id);
  if (!jid && lid) {
    session.hiddenContacts.set(lid, contact);
    jid = await resolvePhoneJid(session, lid);
  }
  await noteNumberOfHidden(session, lid, jid);
  // Of those who hide their number, only who has a chat is a contact.
  if (!jid && lid && session.hiddenPeople.has(lid)) jid = lid;
  if (!jid) return undefined;

  const phone = phoneFromJid(jid);
  const known = await knownContact(session, jid);
  const stored = await repository.upsertContact({
    accountId: session.id,
    providerContactId: jid,
    displayName: contact.name || ownName(known, contact),
    profileName: profileName(contact),
    phone,
    source: 'whatsapp_web',
    // What a known contact calls itself says nothing of where it came from.
    origin: contact.name || !known ? 'whatsapp_sync' : known.origin,
  });
  if (lid) session.hiddenContacts.delete(lid);
  queuePictures(session, [jid], { changed: contact.imgUrl === 'changed' });
  publish('contact.upserted', session.id, stored);
  session.contactSync?.ids.add(stored.id);
  return stored;
}

function merged(given: KnownContact, known: KnownContact | undefined): KnownContact {
  return {
    id: given.id,
    phoneNumber: given.phoneNumber ?? known?.phoneNumber,
    name: given.name?.trim() || known?.name,
    notify: given.notify ?? known?.notify,
    verifiedName: given.verifiedName ?? known?.verifiedName,
    chatName: given.chatName ?? known?.chatName,
    imgUrl: given.imgUrl ?? known?.imgUrl,
  };
}

export function knownContact({ id, needs }: Session, jid: string): Promise<Contact | null> {
  const phone = phoneFromJid(jid);
  const { repository } = needs;
  return phone ? repository.getContactByAccountPhone(id, phone) : repository.getContactByAddress(id, jid);
}

type ToldNames = Pick<KnownContact, 'notify' | 'verifiedName' | 'chatName'>;

/** What a contact calls itself. */
const profileName = ({ notify, verifiedName }: ToldNames) => notify?.trim() || verifiedName?.trim();

/** What a contact calls itself counts only as long as it has no other name. */
export function ownName(known: Contact | null, told: ToldNames): string | undefined {
  const isNamed = known && known.displayName.trim() !== '' && !isNameless(known);
  return isNamed ? undefined : profileName(told) || told.chatName?.trim();
}

/** Asks WhatsApp for changes to the contacts; a second request joins the first. */
export function syncContacts(session: Session): Promise<ContactSync> {
  session.contactRefresh ??= refreshContacts(session).finally(() => {
    session.contactRefresh = undefined;
  });
  return session.contactRefresh;
}

async function refreshContacts(session: Session): Promise<ContactSync> {
  const { repository, publish } = session.needs;
  const progress = (status: 'syncing' | 'completed' | 'failed', count: number, note?: string) =>
    publish('contact.sync.progress', session.id, { status, count, ...(note && { note }) });
  const found = { ids: new Set<string>(), error: undefined as unknown };
  try {
    const socket = requireOnline(session);
    await session.shared.contacts.settled(session.id);
    session.contactSync = found;
    progress('syncing', 0);
    await socket.resyncAppState(['critical_unblock_low'], false);
    await eventsHandedOver(session, socket);
    await session.shared.history.settled(session.id);
    await session.shared.arrivals.settled(session.id);
    await writeContacts(session, () => storeContacts(session, [...session.hiddenContacts.values()]));
    await session.shared.contacts.settled(session.id);
    const { length: cached } = await repository.contactsOfAnyOwner(session.id);
    requireOnline(session, socket);
    if (found.error) throw found.error;

    const count = found.ids.size;
    const hidden = session.hiddenContacts.size;
    const note = [
      `已检查 WhatsApp 联系人更新；当前缓存 ${cached} 人，本次新下发并保存 ${count} 人（去重，含更新）；仅限关联设备可见数据，未下发的缓存仍保留。`,
      hidden > 0 ? `另有 ${hidden} 位 LID 联系人尚无真实手机号映射，暂存于本次进程且未计入。` : '',
      '不代表手机通讯录全量；WhatsApp Web 未暴露部分内部解码或缺钥失败状态。',
    ].join('');
    progress('completed', count, note);
    return { count, note };
  } catch (error) {
    const note = 'WhatsApp 联系人刷新未完成，请检查账号连接或本地存储后重试。';
    progress('failed', found.ids.size, note);
    throw error;
  } finally {
    session.contactSync = undefined;
  }
}

/** Refuses also when the account has another connection than before. */
function requireOnline({ onlineSocket }: Session, earlier = onlineSocket): WhatsAppSocket {
  if (!onlineSocket || onlineSocket !== earlier) throw new Error('Account is not connected');
  return onlineSocket;
}

/** The library holds events back for a moment. */
async function eventsHandedOver(session: Session, socket: WhatsAppSocket): Promise<void> {
  const { clock } = session.shared;
  const limitMs = session.needs.config.waWebDefaultQueryTimeoutMs;
  const deadline = clock.now() + limitMs;
  while (socket.ev.isBuffering()) {
    requireOnline(session, socket);
    if (clock.now() >= deadline) throw new Error('Contact event buffer did not finish flushing');
    await new Promise<void>((resolve) => clock.after(25, resolve));
  }
}

/** The WhatsApp address of a phone number, or null when it has none. */
export async function resolveContactAddress(session: Session, phone: string): Promise<string | null> {
  const socket = session.onlineSocket;
  if (!socket) throw notConnected();
  if (!isE164PhoneNumber(phone)) return null;
  const answer = await socket.onWhatsApp(phone);
  if (!answer) throw new DomainError('WHATSAPP_NUMBER_UNKNOWN', 422, 'WhatsApp 没有回答，请稍后重试');
  const found = answer.find(({ exists }) => exists);
  if (!found) return null;
  const address = phoneJidFromCandidates(found.jid) ?? `${phone.slice(1)}@s.whatsapp.net`;
  // The number is found, whatever becomes of this question.
  const asked = askWhoHas(session, socket, address).catch(() => {});
  await endsWithin(session.shared.clock, LOOKUP_LIMIT_MS, asked);
  return address;
}

/** Has the profile pictures behind these addresses looked up, if the account is online and has an owner. */
export function queuePictures(session: Session, jids: string[], { changed = false } = {}): void {
  const { repository, avatars } = session.needs;
  if (!session.socket || session.isOffline) return;
  const schedule = async () => {
    const owner = (await repository.accountOfAnyOwner(session.id))?.ownerUserId;
    if (!owner || session.isOffline) return;
    for (const jid of jids) {
      avatars.schedule({
        owner,
        accountId: session.id,
        jid,
        isOnline: () => session.isConnected,
        // Its turn may come when the account has another connection.
        lookup: async () => session.socket?.profilePictureUrl(jid, 'image', LOOKUP_LIMIT_MS),
        dispatcher: session.dispatcher,
        changed,
        onUpdated: () => void showPicture(session, jid).catch(() => {}),
      });
    }
  };
  // A picture that is missing is no failure.
  void schedule().catch(() => {});
}

async function showPicture(session: Session, jid: string): Promise<void> {
  const { id: accountId, needs } = session;
  const contact = await knownContact(session, jid);
  needs.publish('contact.avatar.updated', accountId, { accountId, contact });
}
