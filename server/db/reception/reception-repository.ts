import { contactName } from '../../../shared/contacts/contact-list.ts';
import {
  activeJobStates,
  type ReceptionConversationState,
  type ReceptionJob,
  type ReceptionJobState,
  type ShownReceptionState,
} from '../../../shared/reception/reception-records.ts';
import {
  defaultReception,
  type ReceptionSettings,
  receptionInputSchema,
} from '../../../shared/reception/settings-schema.ts';
import { aiProfiles } from '../ai-models/ai-profiles.ts';
import { bindStores } from '../bind-stores.ts';
import { upsert } from '../engine/conditional-writes.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { parameterList, type SqlValue } from '../engine/parameter-values.ts';
import { saidMessage } from '../messages/message-filters.ts';
import { dbTime, now, requireOwner, toBoolean } from '../records.ts';
import { contextRows } from './context-rows.ts';

export type ReceptionRepository = ReturnType<typeof receptionRepository>;

/** AI reception: an owner's settings, what is known of each conversation, and the replies that are being prepared. */
export function receptionRepository(database: Database) {
  // By it messages are stamped, and only with that time can theirs be compared.
  return { ...bindStores(database, receptionRows, contextRows), now };
}

const receptionRows = {
  owners,
  settings,
  saveSettings,
  state,
  states,
  shownStates,
  unreadChats,
  saveState,
  job,
  jobs,
  activeJobs,
  consumedMessageIds,
  dueJobs,
  unsettledJobs,
  saveJob,
  moveJob,
  reservations,
  deleteOfAccount,
};

const MOST_JOBS = 100;
/** No job is put off for as long as this. */
const LONGEST_DELAY_MS = 60_000;

/** Those of a reply that has been given, or is on its way. */
const reserved: ReceptionJobState[] = ['sent', 'queued', 'dispatching', 'uncertain', 'handoff'];

/** All who have ever set reception up. */
async function owners(handle: DatabaseTransaction): Promise<string[]> {
  const { rows } = await handle.query<{ owner: string }>('SELECT owner_id AS owner FROM reception_settings');
  return rows.map(({ owner }) => owner);
}

/**
 * Fields that are no longer known fall away; those that a document lacks get their defaults. A model service that was deleted
 * gives way to the owner's default one.
 */
async function settings(handle: DatabaseTransaction, owner: string): Promise<ReceptionSettings> {
  requireOwner(owner);
  const { rows } = await handle.query<{ data_json: string }>(
    'SELECT data_json FROM reception_settings WHERE owner_id = $1',
    [owner],
  );
  if (!rows[0]) return defaultReception();
  const { revision = 'legacy', enabledAt = null, ...stored } = JSON.parse(rows[0].data_json);
  const input = receptionInputSchema.strip().parse(stored);
  return { ...input, providerId: await presentModel(handle, owner, input.providerId), revision, enabledAt };
}

async function presentModel(
  handle: DatabaseTransaction,
  owner: string,
  chosen: string | null,
): Promise<string | null> {
  if (!chosen || (await aiProfiles.getAiProfile(handle, owner, chosen))) return chosen;
  return aiProfiles.defaultAiProviderId(handle, owner);
}

async function saveSettings(
  handle: DatabaseTransaction,
  owner: string,
  document: ReceptionSettings,
): Promise<void> {
  requireOwner(owner);
  const row = { owner_id: owner, data_json: JSON.stringify(document) };
  await upsert(handle, 'reception_settings', row, ['owner_id'], ['data_json']);
}

/** Null for a conversation that reception has not met yet. */
async function state(
  handle: DatabaseTransaction,
  owner: string,
  conversationId: string,
): Promise<ReceptionConversationState | null> {
  const [found] = await selectJson<ReceptionConversationState>(
    handle,
    'reception_conversations WHERE owner_id = $1 AND id = $2',
    [owner, conversationId],
  );
  return found ?? null;
}

/** Without those of deleted chats, which wait for their return. */
function states(handle: DatabaseTransaction, owner: string): Promise<ReceptionConversationState[]> {
  requireOwner(owner);
  const ofPresentChats = `reception_conversations WHERE owner_id = $1 AND id IN (SELECT id FROM conversations) ORDER BY id`;
  return selectJson(handle, ofPresentChats, [owner]);
}

/** The same as the user sees them, the last active first, or that of one chat: with the customer's name, and whether somebody owes them an answer. */
async function shownStates(
  handle: DatabaseTransaction,
  owner: string,
  conversationId?: string,
): Promise<ShownReceptionState[]> {
  requireOwner(owner);
  const { rows } = await handle.query<{
    data_json: string;
    alias: string;
    displayName: string;
    phone: string | null;
    isOpen: unknown;
  }>(
    `SELECT r.data_json, p.alias, p.display_name AS "displayName", p.phone, ${isLeftOpen} AS "isOpen"
     FROM reception_conversations r
     JOIN conversations c ON c.id = r.id
     JOIN contacts p ON p.id = c.contact_id
     WHERE r.owner_id = $1 ${conversationId ? 'AND r.id = $2' : ''} ORDER BY c.last_message_at DESC, r.id`,
    [owner, ...(conversationId ? [conversationId] : [])],
  );
  return rows.map(({ data_json, phone, isOpen, ...names }) => {
    const state: ReceptionConversationState = JSON.parse(data_json);
    return {
      ...state,
      contactName: contactName({ ...names, phone: phone ?? '' }),
      isWaiting: state.needsHuman && toBoolean(isOpen),
    };
  });
}

/**
 * Whether the last word is the customer's, or a reply that left something to a person. Its message is named "reception-" and
 * its job. A chat that the user has put away comes back with the next message. Without COALESCE, PostgreSQL may take such
 * messages for so rare that it sorts the whole chat instead of walking back.
 */
const isLeftOpen = `(SELECT n.direction = 'inbound' OR EXISTS (
    SELECT 1 FROM reception_jobs j
    WHERE j.id = SUBSTR(n.client_message_id, 11, 41) AND j.data_json LIKE '%"needsHuman":true%')
  FROM messages n
  WHERE n.conversation_id = c.id AND COALESCE(${saidMessage('n')}, false)
    AND c.hidden_at IS NULL AND c.archived_at IS NULL
  ORDER BY n.occurred_at DESC, n.id DESC LIMIT 1)`;

/** Chats of these accounts in which something was said since, and not all of it has been read. */
async function unreadChats(
  handle: DatabaseTransaction,
  owner: string,
  accountIds: readonly string[],
  since: string,
): Promise<string[]> {
  requireOwner(owner);
  if (accountIds.length === 0) return [];
  const { rows } = await handle.query<{ id: string }>(
    `SELECT c.id FROM conversations c JOIN channel_accounts a ON a.id = c.account_id
     WHERE a.owner_user_id = $1 AND c.unread_count > 0 AND c.last_message_at >= $2
       AND c.account_id IN (${parameterList(accountIds, 3)})`,
    [owner, dbTime(since), ...accountIds],
  );
  return rows.map(({ id }) => id);
}

async function saveState(
  handle: DatabaseTransaction,
  owner: string,
  record: ReceptionConversationState,
): Promise<void> {
  requireOwner(owner);
  const row = {
    id: record.conversationId,
    owner_id: owner,
    account_id: record.accountId,
    data_json: JSON.stringify(record),
  };
  await upsert(handle, 'reception_conversations', row, ['id'], ['data_json']);
}

async function job(handle: DatabaseTransaction, owner: string, id: string): Promise<ReceptionJob | null> {
  const [found] = await selectJobs(handle, owner, 'AND id = $2', [id]);
  return found ?? null;
}

/**
 * The last changed first, and behind them all others that still wait. A job that was called off stands behind the one that
 * took its place in the same moment.
 */
async function jobs(
  handle: DatabaseTransaction,
  owner: string,
  conversationId?: string,
): Promise<ReceptionJob[]> {
  const ofChat = conversationId ? 'AND conversation_id = $2' : '';
  const newest = await selectJobs(
    handle,
    owner,
    `${ofChat} ORDER BY updated_at DESC, status = 'cancelled', id LIMIT ${conversationId ? 1 : MOST_JOBS}`,
    conversationId ? [conversationId] : [],
  );
  const known = new Set(newest.map(({ id }) => id));
  const waiting = (await activeJobs(handle, owner, conversationId)).filter(({ id }) => !known.has(id));
  return [...newest, ...waiting.reverse()];
}

function activeJobs(
  handle: DatabaseTransaction,
  owner: string,
  conversationId?: string,
): Promise<ReceptionJob[]> {
  return selectJobs(
    handle,
    owner,
    `AND status IN (${parameterList(activeJobStates, 3)}) AND ($2::text IS NULL OR conversation_id = $2)
     ORDER BY updated_at, id`,
    [conversationId ?? null, ...activeJobStates],
  );
}

/** The messages that were answered lately, or are being answered right now. */
async function consumedMessageIds(
  handle: DatabaseTransaction,
  owner: string,
  conversationId: string,
): Promise<string[]> {
  const found = await selectJobs(
    handle,
    owner,
    `AND conversation_id = $2 AND status IN ('sent', 'dispatching')
     ORDER BY updated_at DESC LIMIT ${MOST_JOBS}`,
    [conversationId],
  );
  return found.flatMap(({ messageIds }) => messageIds);
}

/** Of every owner: one clock wakes them all. */
async function dueJobs(handle: DatabaseTransaction, time: number): Promise<ReceptionJob[]> {
  const waiting = await selectJson<ReceptionJob>(
    handle,
    "reception_jobs WHERE status IN ('waiting', 'retrying') ORDER BY updated_at, id",
    [],
  );
  // One that lies further ahead was set before the computer's clock was put back.
  const isDue = ({ dueAt }: ReceptionJob) => dueAt <= time || dueAt > time + LONGEST_DELAY_MS;
  return waiting.filter(isDue).sort((a, b) => a.dueAt - b.dueAt);
}

/** Of every owner: what the last run of the program left. */
function unsettledJobs(handle: DatabaseTransaction): Promise<ReceptionJob[]> {
  const ofActive = `reception_jobs WHERE status IN (${parameterList(activeJobStates, 1)}) ORDER BY updated_at, id`;
  return selectJson(handle, ofActive, [...activeJobStates]);
}

async function saveJob(handle: DatabaseTransaction, given: ReceptionJob): Promise<ReceptionJob> {
  requireOwner(given.owner);
  const record = { ...given, updatedAt: now() };
  const row = {
    id: record.id,
    owner_id: record.owner,
    account_id: record.accountId,
    conversation_id: record.conversationId,
    status: record.status,
    budget_day: record.budgetDay ?? null,
    updated_at: record.updatedAt,
    data_json: JSON.stringify(record),
  };
  await upsert(handle, 'reception_jobs', row, ['id'], ['status', 'budget_day', 'updated_at', 'data_json']);
  return record;
}

/**
 * Takes a job further, with all its new values, unless somebody else has done so: null then. Two servers on one database
 * can't both begin with it, and what was called off stays so.
 */
function moveJob(
  database: Database,
  given: ReceptionJob,
  from: readonly ReceptionJobState[],
): Promise<ReceptionJob | null> {
  return database.transaction(async (transaction) => {
    const { rows } = await transaction.query<{ status: ReceptionJobState }>(
      'SELECT status FROM reception_jobs WHERE id = $1 AND owner_id = $2 FOR UPDATE',
      [given.id, given.owner],
    );
    return rows[0] && from.includes(rows[0].status) ? saveJob(transaction, given) : null;
  });
}

/** How many replies count against the day's limit. */
async function reservations(handle: DatabaseTransaction, owner: string, day: string): Promise<number> {
  const { rows } = await handle.query(
    `SELECT COUNT(*) AS count FROM reception_jobs
     WHERE owner_id = $1 AND budget_day = $2 AND status IN (${parameterList(reserved, 3)})`,
    [owner, day, ...reserved],
  );
  return Number(rows[0]?.count);
}

async function deleteOfAccount(handle: DatabaseTransaction, owner: string, accountId: string): Promise<void> {
  for (const table of ['reception_jobs', 'reception_conversations']) {
    await handle.query(`DELETE FROM ${table} WHERE owner_id = $1 AND account_id = $2`, [owner, accountId]);
  }
}

function selectJobs(
  handle: DatabaseTransaction,
  owner: string,
  conditionAndOrder: string,
  params: SqlValue[],
): Promise<ReceptionJob[]> {
  requireOwner(owner);
  return selectJson(handle, `reception_jobs WHERE owner_id = $1 ${conditionAndOrder}`, [owner, ...params]);
}

async function selectJson<Item>(
  handle: DatabaseTransaction,
  from: string,
  params: SqlValue[],
): Promise<Item[]> {
  const { rows } = await handle.query<{ data_json: string }>(`SELECT data_json FROM ${from}`, params);
  return rows.map(({ data_json }) => JSON.parse(data_json));
}
