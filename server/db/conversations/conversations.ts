import { randomUUID } from 'node:crypto';
import {
  addressesOf,
  addressForms,
  chatParty,
  isAddressOf,
  isHiddenAddress,
  phoneOfAddress,
} from '../../../shared/contacts/chat-address.ts';
import { formerAddress, isImportedChat } from '../../../shared/conversations/read-only-chat.ts';
import type {
  Contact,
  Conversation,
  ConversationStage,
  ConversationView,
  MessageDirection,
} from '../../../shared/types.ts';
import { contacts, phoneTaken } from '../contacts/contacts.ts';
import { findNumberHolder, isAddressOfAnother } from '../contacts/number-holder.ts';
import { updateRow } from '../engine/conditional-writes.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { parameterList, type SqlValue } from '../engine/parameter-values.ts';
import { retryTransaction } from '../engine/retry-transaction.ts';
import { lockShared } from '../engine/row-locks.ts';
import { liveMessage, quotedText } from '../messages/message-filters.ts';
import { dbTime, now, requireOwner, toBoolean } from '../records.ts';

export const conversations = {
  listConversations,
  getConversation,
  conversationOfAnyOwner,
  upsertConversation,
  findChatAddress,
  ensureConversationForContact,
};

interface ConversationRow {
  id: string;
  account_id: string;
  contact_id: string;
  provider_conversation_id: string;
  alias: string;
  display_name: string;
  phone: string | null;
  avatar_url: string | null;
  unread_count: number;
  last_message: string | null;
  last_message_at: string | null;
  last_direction: MessageDirection | null;
  last_inbound_at: string | null;
  last_outbound_message: string | null;
  /** Null until the user first writes one; only then do the suggestions give way. */
  next_action: string | null;
  suggested_action: string | null;
  due_at: string | null;
  suggested_due_at: string | null;
  next_action_status: 'pending' | 'completed';
  stage_override: ConversationStage | null;
  imported: unknown;
  hidden_at: string | null;
  archived_at: string | null;
  created_at: string;
  updated_at: string;
}

export function mapConversation(row: ConversationRow): Conversation {
  return {
    id: row.id,
    accountId: row.account_id,
    contactId: row.contact_id,
    providerConversationId: row.provider_conversation_id,
    ...chatParty(
      { alias: row.alias, displayName: row.display_name, phone: row.phone ?? '', avatarUrl: row.avatar_url },
      row.provider_conversation_id,
    ),
    unreadCount: Number(row.unread_count),
    lastMessage: row.last_message,
    lastMessageAt: row.last_message_at,
    lastDirection: row.last_direction,
    lastInboundAt: row.last_inbound_at,
    lastOutboundMessage: row.last_outbound_message,
    nextAction: row.next_action ?? row.suggested_action ?? '',
    dueAt: row.due_at ?? (row.next_action === null ? row.suggested_due_at : null),
    isStepSuggested: row.next_action === null && row.suggested_action !== null,
    nextActionStatus: row.next_action_status,
    stageOverride: row.stage_override,
    imported: toBoolean(row.imported),
    hiddenAt: row.hidden_at,
    archivedAt: row.archived_at,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  };
}

/**
 * Walks back from the chat's newest message on an index that ends with the time: the list is read again after almost
 * every event, and a long chat must not cost more than a short one. Without statistics, as in a database that has just
 * been filled, PostgreSQL takes a plain condition for so rare that it sorts the whole chat; of COALESCE it expects nothing.
 */
const newestMessage = (value: string, condition: string) =>
  `(SELECT ${value} FROM messages m WHERE m.conversation_id = c.id AND ${condition}
    ORDER BY m.occurred_at DESC, m.id DESC LIMIT 1)`;
/**
 * A chat from an export may hold no live message at all; PostgreSQL has an index without the others. MySQL could not:
 * beside the index on all messages it now and then makes a plan that reads the whole table for each chat.
 */
const newestLiveMessage = (column: string, condition = 'true') =>
  newestMessage(
    `m.${column}`,
    `m.imported = false AND COALESCE(${liveMessage('m')} AND ${condition}, false)`,
  );

/** Only the newest message of the other side is looked for besides. */
const newestLiveRow = {
  postgres: `LEFT JOIN LATERAL ${newestLiveMessage('*')} l ON true`,
  // Not every MySQL knows LATERAL; PostgreSQL would read all messages for such a join. Without that index, every reading of
  // the list would go through all messages of the chats that only came with a file.
  mysql: `LEFT JOIN messages l ON l.id = CASE WHEN c.provider_conversation_id NOT LIKE 'imported-file:%'
    THEN ${newestLiveMessage('id')} END`,
};

/** PostgreSQL would otherwise go through the pending suggestions of all chats for each one. */
const suggestedDueAt = `(SELECT MIN(CASE WHEN f.status = 'pending' THEN f.due_at END)
  FROM conversation_followups f WHERE f.conversation_id = c.id)`;

function conversationSelect({ kind }: DatabaseTransaction): string {
  return `
    SELECT c.*, p.alias, p.display_name, p.phone, p.avatar_url, s.next_action AS suggested_action,
      ${suggestedDueAt} AS suggested_due_at, ${newestMessage(quotedText('m'), 'true')} AS last_message,
      l.direction AS last_direction,
      CASE WHEN l.direction = 'outbound' THEN ${newestLiveMessage('occurred_at', "m.direction = 'inbound'")}
        ELSE l.occurred_at END AS last_inbound_at,
      CASE WHEN l.direction = 'inbound' THEN ${newestLiveMessage('body', "m.direction = 'outbound'")}
        ELSE l.body END AS last_outbound_message
    FROM conversations c
    JOIN contacts p ON p.id = c.contact_id
    JOIN channel_accounts a ON a.id = c.account_id
    LEFT JOIN conversation_analyses s ON s.conversation_id = c.id
    ${newestLiveRow[kind === 'mysql' ? 'mysql' : 'postgres']}`;
}

async function selectConversations(
  handle: DatabaseTransaction,
  condition: string,
  params: readonly SqlValue[],
): Promise<Conversation[]> {
  const { rows } = await handle.query<ConversationRow>(
    `${conversationSelect(handle)} WHERE ${condition} ORDER BY c.last_message_at DESC NULLS LAST, c.created_at DESC`,
    params,
  );
  return rows.map(mapConversation);
}

/** The chats with the newest messages first; without an account those of all the owner's accounts. */
function listConversations(
  handle: DatabaseTransaction,
  owner: string,
  accountId: string | null,
  view: ConversationView = 'active',
): Promise<Conversation[]> {
  return selectConversations(
    handle,
    `($1::text IS NULL OR c.account_id = $1) AND a.owner_user_id = $2
     AND ($3::text = 'all'
       OR ($3 = 'removed' AND c.hidden_at IS NOT NULL)
       OR ($3 = 'archived' AND c.hidden_at IS NULL AND c.archived_at IS NOT NULL)
       OR ($3 = 'active' AND c.hidden_at IS NULL AND c.archived_at IS NULL))`,
    [accountId, owner, view],
  );
}

/** All chats with these contacts. */
export async function listContactConversations(
  handle: DatabaseTransaction,
  owner: string,
  contactIds: readonly string[],
): Promise<Conversation[]> {
  requireOwner(owner);
  if (contactIds.length === 0) return [];
  const condition = `a.owner_user_id = $1 AND c.contact_id IN (${parameterList(contactIds, 2)})`;
  return selectConversations(handle, condition, [owner, ...contactIds]);
}

async function getConversation(
  handle: DatabaseTransaction,
  owner: string,
  id: string,
): Promise<Conversation | null> {
  const condition = 'c.id = $1 AND a.owner_user_id = $2';
  const [conversation] = await selectConversations(handle, condition, [id, owner]);
  return conversation ?? null;
}

async function conversationOfAnyOwner(handle: DatabaseTransaction, id: string): Promise<Conversation | null> {
  const [conversation] = await selectConversations(handle, 'c.id = $1', [id]);
  return conversation ?? null;
}

interface ChannelConversation {
  accountId: string;
  contactId: string;
  providerConversationId: string;
  /** Made from a chat export. */
  imported?: boolean | undefined;
  /** For a chat that was there before it is stored. */
  begunAt?: string | undefined;
}

/** The chat with this address on the channel. One that was removed comes back under its id, with its messages. */
function upsertConversation(database: Database, input: ChannelConversation): Promise<Conversation> {
  return retryTransaction(database, async (transaction) => {
    const id =
      (await updateStored(transaction, input)) ??
      // Another writer of the same chat makes this fail, and the next attempt finds that chat.
      (await insertNew(transaction, input));
    return existingConversation(transaction, id);
  });
}

async function updateStored(
  transaction: DatabaseTransaction,
  input: ChannelConversation,
): Promise<string | undefined> {
  const stored = await findStored(transaction, 'conversations', input);
  if (!stored) return undefined;
  const { id, holder } = stored;
  const { rows } = await transaction.query('SELECT id FROM conversations WHERE id = $1 FOR UPDATE', [id]);
  // The user may have removed it just now.
  if (rows.length === 0) return undefined;
  await updateRow(transaction, 'conversations', id, {
    contact_id: holder,
    provider_conversation_id: input.providerConversationId,
    updated_at: dbTime(now()),
  });
  return id;
}

async function insertNew(transaction: DatabaseTransaction, input: ChannelConversation): Promise<string> {
  // The chat will refer to its account, which everybody locks before a chat.
  await lockShared(transaction, 'channel_accounts', input.accountId);
  // The lock makes MySQL read the link as it is now, not as it was when the transaction began.
  const link = await findStored(transaction, 'conversation_history_links', input, 'FOR UPDATE');
  // Older programs kept it when the chat came back, which may have gone on at another address.
  const isBack = link && (await lockShared(transaction, 'conversations', link.id));
  if (link) await transaction.query('DELETE FROM conversation_history_links WHERE id = $1', [link.id]);
  const removed = isBack ? undefined : link;
  const id = removed?.id ?? randomUUID();
  await transaction.query(
    `INSERT INTO conversations (id, account_id, contact_id, provider_conversation_id, last_message_at,
       created_at, updated_at, imported)
     VALUES ($1, $2, $3, $4, (SELECT MAX(m.occurred_at) FROM messages m WHERE m.conversation_id = $1), $5, $6, $7)`,
    [
      id,
      input.accountId,
      removed?.holder ?? input.contactId,
      input.providerConversationId,
      dbTime(input.begunAt ?? now()),
      dbTime(now()),
      input.imported ?? false,
    ],
  );
  return id;
}

interface StoredChat {
  id: string;
  address: string;
  /** Whose chat it is. */
  holder: string;
}

/**
 * The chat at the address. That of a contact whose number is another one's now lets go of it: what was said until then
 * stays with that contact, to be read, with all that was noted of it.
 */
async function findStored(
  transaction: DatabaseTransaction,
  table: 'conversations' | 'conversation_history_links',
  { accountId, contactId, providerConversationId: address }: ChannelConversation,
  lock: 'FOR UPDATE' | '' = '',
): Promise<StoredChat | undefined> {
  const forms = addressForms(address);
  const { rows } = await transaction.query<StoredChat>(
    `SELECT id, provider_conversation_id AS address, contact_id AS holder FROM ${table}
     WHERE account_id = $1 AND provider_conversation_id IN (${parameterList(forms, 2)}) ${lock}`,
    [accountId, ...forms],
  );
  const stored =
    rows.find((chat) => chat.address === address) ?? rows.find(({ holder }) => holder === contactId);
  if (!stored || stored.holder === contactId) return stored;
  const holder = await contacts.contactOfAnyOwner(transaction, stored.holder);
  if (holder?.phone && !isAddressOf(address, holder.phone)) {
    await lockShared(transaction, 'channel_accounts', accountId);
    await updateRow(transaction, table, stored.id, {
      provider_conversation_id: `${formerAddress}${stored.id}`,
    });
    return undefined;
  }
  const present = await findNumberHolder(transaction, accountId, phoneOfAddress(address));
  return { ...stored, holder: present?.id ?? contactId };
}

/**
 * The address of the chat with the contact's present number, where the channel has told one. The contact's first may be that
 * of an earlier number, or what a user's typing made of the number.
 */
async function findChatAddress(
  handle: DatabaseTransaction,
  { id, accountId, phone, providerContactId, origin }: Contact,
): Promise<string | undefined> {
  if (!phone) return providerContactId;
  const addresses = addressesOf(phone);
  for (const table of ['conversations', 'conversation_history_links']) {
    const { rows } = await handle.query<{ address: string }>(
      `SELECT provider_conversation_id AS address FROM ${table}
       WHERE account_id = $1 AND contact_id = $2 AND provider_conversation_id IN (${parameterList(addresses, 3)})`,
      [accountId, id, ...addresses],
    );
    if (rows[0]) return rows[0].address;
  }
  const first = { accountId, contactId: id, providerConversationId: providerContactId };
  const isFirst = isHiddenAddress(providerContactId)
    ? !(await isAddressOfAnother(handle, first))
    : origin !== 'manual' && isAddressOf(providerContactId, phone);
  return isFirst ? providerContactId : undefined;
}

/** Opens the chat with a contact, also one that was removed or archived, or begins one at the address. */
async function ensureConversationForContact(
  database: Database,
  contactId: string,
  address?: string,
): Promise<Conversation> {
  const contact = await contacts.contactOfAnyOwner(database, contactId);
  if (!contact) throw new Error('Contact not found');
  const providerConversationId =
    address ?? (await findChatAddress(database, contact)) ?? contact.providerContactId;
  const { id, contactId: holder } = await upsertConversation(database, {
    accountId: contact.accountId,
    contactId,
    providerConversationId,
    imported: isImportedChat({ providerConversationId }),
  });
  // The channel knows the contact's number as that of another one.
  if (holder !== contactId) throw phoneTaken();
  await updateRow(database, 'conversations', id, { hidden_at: null, archived_at: null });
  return existingConversation(database, id);
}

async function existingConversation(handle: DatabaseTransaction, id: string): Promise<Conversation> {
  const conversation = await conversationOfAnyOwner(handle, id);
  if (!conversation) throw new Error('Conversation not found');
  return conversation;
}
