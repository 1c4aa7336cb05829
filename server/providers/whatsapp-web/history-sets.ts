import { createHash } from 'node:crypto';
import { type BaileysEventMap, proto } from 'baileys';
import type { HistoryPhoneRequest } from '../../../shared/history/history-records.ts';
import { isAnswerTo } from '../../../shared/history/history-sync.ts';
import { noteNumberOfHidden, resolvePhoneJid, shouldIgnoreJid } from './addresses.ts';
import { storeContact, storeContacts, writeContacts } from './contacts.ts';
import { handleHistoryMessage, isShown, type OpenChats } from './inbound.ts';
import { dropCopy, keepCopy, listCopies, revivedMessage } from './kept-copies.ts';
import { occurredAt } from './message-content.ts';
import type { Session } from './sessions.ts';

const { INITIAL_BOOTSTRAP, RECENT } = proto.HistorySync.HistorySyncType;
const MESSAGES_AT_ONCE = 50;
/** The library may hand over tens of thousands of messages as one set; no copy of it shall be too large to store. */
const MESSAGES_IN_PART = 500;

type LibraryHistory = BaileysEventMap['messaging-history.set'];

/** A set of earlier chats, or a part of a long one. Only the last part tells how far the phone has come. */
interface HistorySet {
  messages: LibraryHistory['messages'];
  contacts: LibraryHistory['contacts'];
  chats: {
    id: string;
    pnJid: string | undefined;
    name: string | undefined;
    writtenAt?: string | undefined;
  }[];
  lidPnMappings: { lid: string; pn: string }[];
  syncType: number | undefined;
  progress: number | undefined;
  isLast: boolean;
  /** Names the request to the phone that this answers. */
  transportId: string | undefined;
}

/** Stores what the phone hands over. All of it is kept first, since the phone does not bring it again. */
export async function receiveHistory(session: Session, history: LibraryHistory): Promise<void> {
  const parts = partsOf(history).map((set) => ({ set, id: copyIdOf(set) }));
  // One that can't be kept is stored all the same.
  for (const { set, id } of parts) await keepCopy(session, 'history-replay', id, set).catch(() => {});
  for (const { set, id } of parts) await enqueue(session, set, id);
}

/** Takes up the sets that are not stored yet. */
export async function repeatHistory(session: Session): Promise<void> {
  const copies = await listCopies<HistorySet>(session, 'history-replay');
  session.failedHistory.clear();
  for (const { id, open } of copies) {
    if (session.isOffline || (await session.needs.history.isCancelled(session.id))) return;
    if (session.staleHistory.has(id)) continue;
    const { messages, ...set } = open();
    await enqueue(session, { ...set, messages: messages.map(revivedMessage) }, id);
  }
}

function partsOf({ contacts, chats, ...history }: LibraryHistory): HistorySet[] {
  const messages = history.messages.filter(isShown);
  const common = {
    syncType: history.syncType ?? undefined,
    transportId: history.peerDataRequestSessionId ?? undefined,
  };
  const parts: HistorySet[] = [];
  for (let start = 0; start === 0 || start < messages.length; start += MESSAGES_IN_PART) {
    const isFirst = start === 0;
    const isLast = start + MESSAGES_IN_PART >= messages.length;
    parts.push({
      ...common,
      isLast,
      messages: messages.slice(start, start + MESSAGES_IN_PART),
      contacts: isFirst ? contacts : [],
      chats: isFirst
        ? chats.flatMap(({ id, pnJid, name, conversationTimestamp }) => {
            const writtenAt = occurredAt(conversationTimestamp);
            return id ? { id, pnJid: pnJid ?? undefined, name: name ?? undefined, writtenAt } : [];
          })
        : [],
      lidPnMappings: isFirst ? (history.lidPnMappings ?? []) : [],
      progress: isLast ? (history.progress ?? undefined) : undefined,
    });
  }
  return parts;
}

/** The same set always has the same id. */
function copyIdOf({ messages, contacts, chats, ...facts }: HistorySet): string {
  const ids = [messages.map(({ key }) => [key.remoteJid, key.id]), contacts.map(({ id }) => id), chats];
  return createHash('sha256')
    .update(JSON.stringify([ids, facts]))
    .digest('hex');
}

async function enqueue(session: Session, set: HistorySet, id: string): Promise<void> {
  try {
    const isStored = await session.shared.history.run(session.id, () => storeSet(session, set));
    if (isStored) await dropCopy(session, 'history-replay', id);
    else if (!session.isOffline) session.staleHistory.add(id);
    session.failedHistory.delete(id);
  } catch (error) {
    session.failedHistory.add(id);
    throw error;
  }
}

/** False when the set is not wanted, or not any more. */
async function storeSet(session: Session, set: HistorySet): Promise<boolean> {
  const { history, repository, publish } = session.needs;
  const isStopped = async () => session.isOffline || (await history.isCancelled(session.id));
  if ((await isStopped()) || !(await repository.accountOfAnyOwner(session.id))) return false;
  if (await history.staleResponse(session.id, set.transportId)) return false;

  const { messages } = set;
  session.isHistoryComing = isFollowed(set);
  await history.received(
    session.id,
    messages.map(({ key }) => key.id ?? ''),
  );
  const request = (await history.status(session.id))?.phoneRequest;
  for (const { lid, pn } of set.lidPnMappings) await noteNumberOfHidden(session, lid, pn);

  const conversations = new Set<string>();
  const contactsStored = storeChats(session, set, conversations);
  contactsStored.catch(() => {});
  const chats: OpenChats = new Map();
  let saved = 0;
  for (let start = 0; start === 0 || start < messages.length; start += MESSAGES_AT_ONCE) {
    const batch = messages.slice(start, start + MESSAGES_AT_ONCE);
    const isLast = start + MESSAGES_AT_ONCE >= messages.length;
    if (await isStopped()) return false;
    const store = async () => {
      await contactsStored;
      const stored: string[] = [];
      let added = 0;
      // The phone gives the newest first, and only their storing orders those of one second.
      for (const item of batch.toReversed()) {
        const result = await handleHistoryMessage(session, { item, historical: true }, chats);
        if (!result) continue;
        stored.push(result.message.id);
        conversations.add(result.message.conversationId);
        if (result.isNew) added++;
      }
      saved += stored.length;
      const pendingMessages = session.waitingMessages.size + session.failedMessages.size;
      return { conversations: [...conversations], messages: stored, added, pendingMessages };
    };
    const progress = isLast && belongsTo(request, set) ? set.progress : undefined;
    await history.history(session.id, store, { syncType: set.syncType, progress });
    if (await isStopped()) return false;
    publish('conversation.history.updated', session.id, { conversations: conversations.size });
  }
  if (set.isLast && saved > 0) await noteAnswer(session, set);
  return true;
}

/** After the first set and each of the recent chats there is another one, until the phone says that it has told all. */
function isFollowed({ syncType, progress }: HistorySet): boolean {
  return syncType === INITIAL_BOOTSTRAP || (syncType === RECENT && progress !== 100);
}

/** One contact after the other, so that a new message need not wait for all of them. */
async function storeChats(session: Session, set: HistorySet, conversations: Set<string>): Promise<void> {
  for (const contact of set.contacts) await writeContacts(session, () => storeContacts(session, [contact]));
  for (const chat of set.chats) {
    const id = await writeContacts(session, () => storeChat(session, chat));
    if (id) conversations.add(id);
  }
}

async function storeChat(
  session: Session,
  { id, pnJid, name, writtenAt }: HistorySet['chats'][number],
): Promise<string | null> {
  const { repository } = session.needs;
  const jid = shouldIgnoreJid(id) ? null : await resolvePhoneJid(session, pnJid, id);
  await noteNumberOfHidden(session, id, jid);
  const contact = jid && (await storeContact(session, { id: jid, chatName: name }));
  if (!contact) return null;
  const conversation = await repository.upsertConversation({
    accountId: session.id,
    contactId: contact.id,
    providerConversationId: jid,
    // Whenever that was: it has not begun now.
    begunAt: writtenAt ?? new Date(0).toISOString(),
  });
  return conversation.id;
}

/** While a request waits for its answer, other history says nothing of how far that has come. */
function belongsTo(request: HistoryPhoneRequest | undefined, { transportId }: HistorySet): boolean {
  if (!request || isAnswerTo(request, transportId)) return true;
  return !isUnanswered(request);
}

const isUnanswered = ({ status }: HistoryPhoneRequest) =>
  ['submitting', 'waiting', 'accepted', 'no-response'].includes(status);

async function noteAnswer(session: Session, { transportId }: HistorySet): Promise<void> {
  const { history } = session.needs;
  const summary = await history.status(session.id);
  const requests = summary?.phoneRequests ?? (summary?.phoneRequest ? [summary.phoneRequest] : []);
  for (const request of requests) {
    if (!isAnswerTo(request, transportId) || !isUnanswered(request)) continue;
    await history.requestUpdate(session.id, request.id, {
      status: 'received',
      receivedAt: new Date(session.shared.clock.now()).toISOString(),
      message: '已收到本次请求返回的历史，记录已保存',
    });
  }
}
