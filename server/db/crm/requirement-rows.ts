import {
  type RequirementRecord,
  type RequirementRevision,
  requirementState,
} from '../../../shared/crm/requirement-state.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import { parameterList } from '../engine/parameter-values.ts';
import { lockShared } from '../engine/row-locks.ts';
import { requireOwner, toBoolean } from '../records.ts';

export interface RequirementRow {
  id: string;
  owner_user_id: string;
  customer_id: string;
  account_id: string;
  conversation_id: string;
}

interface RevisionRow {
  id: string;
  record_id: string;
  version: number;
  action: RequirementRevision['action'];
  field: RequirementRevision['field'];
  value: string | null;
  candidate_id: string | null;
  source_json: string;
  reason: string | null;
  actor_user_id: string;
  created_at: string;
}

/** One conversation in which a customer talks to an owner. */
export interface RequirementPlace {
  customerId: string;
  accountId: string;
  conversationId: string;
}

export const requirementsNotFound = () =>
  new DomainError('REQUIREMENTS_NOT_FOUND', 404, '需求或来源不存在或无权访问');

/** A record shows only while its account, its conversation and the link to its customer stand. */
export const visibleRecord = `EXISTS (
  SELECT 1 FROM conversations
  JOIN channel_accounts ON channel_accounts.id = conversations.account_id
  JOIN contacts ON contacts.id = conversations.contact_id AND contacts.account_id = conversations.account_id
  WHERE conversations.id = record.conversation_id AND conversations.account_id = record.account_id
    AND channel_accounts.owner_user_id = record.owner_user_id AND contacts.customer_id = record.customer_id)`;

/** Refuses a conversation that isn't the owner's, or that isn't with this customer. */
export async function checkConversation(
  handle: DatabaseTransaction,
  owner: string,
  { customerId, accountId, conversationId }: RequirementPlace,
): Promise<void> {
  requireOwner(owner);
  const { rows } = await handle.query(
    `SELECT conversations.id FROM conversations
     JOIN channel_accounts ON channel_accounts.id = conversations.account_id
     JOIN contacts ON contacts.id = conversations.contact_id AND contacts.account_id = conversations.account_id
     WHERE conversations.id = $1 AND conversations.account_id = $2
       AND channel_accounts.owner_user_id = $3 AND contacts.customer_id = $4`,
    [conversationId, accountId, owner, customerId],
  );
  if (rows.length === 0) throw requirementsNotFound();
}

/** The same, and nobody else writes on this conversation until the transaction ends. */
export async function lockConversation(
  transaction: DatabaseTransaction,
  owner: string,
  place: RequirementPlace,
): Promise<void> {
  await lockShared(transaction, 'channel_accounts', place.accountId);
  await transaction.query(
    `SELECT id FROM contacts
     WHERE id = (SELECT contact_id FROM conversations WHERE id = $1 AND account_id = $2) FOR UPDATE`,
    [place.conversationId, place.accountId],
  );
  await transaction.query('SELECT id FROM conversations WHERE id = $1 FOR UPDATE', [place.conversationId]);
  await checkConversation(transaction, owner, place);
}

/** Some records as they are now, in their order. The number of statements does not grow with them. */
export async function recordSnapshots(
  handle: DatabaseTransaction,
  records: readonly RequirementRow[],
): Promise<RequirementRecord[]> {
  if (records.length === 0) return [];
  const recordIds = records.map(({ id }) => id);
  const { rows } = await handle.query<RevisionRow>(
    `SELECT * FROM customer_requirement_revisions
     WHERE record_id IN (${parameterList(recordIds, 1)}) ORDER BY version`,
    recordIds,
  );
  const histories = new Map(
    records.map(({ id }) => [id, rows.filter((row) => row.record_id === id).map(revisionOf)]),
  );
  const newest = new Map<string, NewestMessages>();
  for (const { conversation_id } of records) {
    newest.set(conversation_id, await newestMessages(handle, conversation_id));
  }
  const sources = await storedSources(handle, [...histories.values()].flat());
  return records.map((record) =>
    snapshotOf(record, histories.get(record.id) ?? [], newest.get(record.conversation_id), sources),
  );
}

function snapshotOf(
  record: RequirementRow,
  history: RequirementRevision[],
  newest: NewestMessages | undefined,
  sources: Map<string, StoredSource>,
): RequirementRecord {
  const sourceStatus: RequirementRecord['sourceStatus'] = {};
  for (const { source } of history) {
    if (!source.messageId) continue;
    const stored = sources.get(source.messageId);
    const isHere =
      stored?.account_id === record.account_id && stored.conversation_id === record.conversation_id;
    if (!isHere) sourceStatus[source.messageId] = 'missing';
    else if (toBoolean(stored.is_revoked)) sourceStatus[source.messageId] = 'revoked';
  }
  const state = requirementState(history, newest?.any?.id ?? null, newest?.inbound?.id ?? null);
  for (const candidate of state.candidates) {
    const { source } = candidate;
    const lost = source.messageId ? sourceStatus[source.messageId] : undefined;
    if (lost) candidate.sourceUnavailable = lost;
    if (candidate.status !== 'pending') continue;
    if (lost) candidate.stale = true;
    else if (source.latestInboundMessageIdAtSelection === undefined) {
      const lastWord = newest?.inbound?.created_at;
      candidate.stale = Boolean(lastWord) && new Date(lastWord as string) > new Date(source.recordedAt);
    }
  }
  return {
    id: record.id,
    customerId: record.customer_id,
    accountId: record.account_id,
    conversationId: record.conversation_id,
    version: history.at(-1)?.version ?? 0,
    ...state,
    history,
    sourceStatus,
  };
}

function revisionOf(row: RevisionRow): RequirementRevision {
  return {
    id: row.id,
    version: Number(row.version),
    action: row.action,
    field: row.field,
    value: row.value,
    candidateId: row.candidate_id,
    source: JSON.parse(row.source_json),
    reason: row.reason,
    actorUserId: row.actor_user_id,
    createdAt: row.created_at,
  };
}

interface NewestMessages {
  any: { id: string } | undefined;
  inbound: { id: string; created_at: Date | string } | undefined;
}

export async function newestMessages(
  handle: DatabaseTransaction,
  conversationId: string,
): Promise<NewestMessages> {
  const newest = async (condition: string) => {
    const { rows } = await handle.query<{ id: string; created_at: Date | string }>(
      `SELECT id, created_at FROM messages WHERE conversation_id = $1 ${condition}
       ORDER BY occurred_at DESC, id DESC LIMIT 1`,
      [conversationId],
    );
    return rows[0];
  };
  return { any: await newest(''), inbound: await newest(`AND direction = 'inbound' AND revoked_at IS NULL`) };
}

interface StoredSource {
  id: string;
  account_id: string;
  conversation_id: string;
  is_revoked: unknown;
}

async function storedSources(
  handle: DatabaseTransaction,
  history: readonly RequirementRevision[],
): Promise<Map<string, StoredSource>> {
  const ids = [...new Set(history.flatMap(({ source }) => source.messageId ?? []))];
  if (ids.length === 0) return new Map();
  const { rows } = await handle.query<StoredSource>(
    `SELECT id, account_id, conversation_id, CASE WHEN revoked_at IS NULL THEN 0 ELSE 1 END AS is_revoked
     FROM messages WHERE id IN (${parameterList(ids, 1)})`,
    ids,
  );
  return new Map(rows.map((row) => [row.id, row]));
}
