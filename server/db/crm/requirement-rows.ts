import {
  type RequirementRecord,
  type RequirementRevision,
  requirementState,
} from '../../../shared/crm/requirement-state.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import { parameterList } from '../engine/parameter-values.ts';
import { reaction } from '../messages/message-filters.ts';
import { toBoolean } from '../records.ts';
import { type PlacedRow, placeOf } from './customer-place.ts';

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

export const requirementsNotFound = () =>
  new DomainError('REQUIREMENTS_NOT_FOUND', 404, '需求或来源不存在或无权访问');

/** Some records as they are now, in their order. The number of statements does not grow with them. */
export async function recordSnapshots(
  handle: DatabaseTransaction,
  records: readonly PlacedRow[],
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
  const newest = await newestMessages(
    handle,
    records.map(({ conversation_id }) => conversation_id),
  );
  const sources = await storedSources(handle, [...histories.values()].flat());
  return records.map((record) =>
    snapshotOf(record, histories.get(record.id) ?? [], newest.get(record.conversation_id), sources),
  );
}

function snapshotOf(
  record: PlacedRow,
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
  const state = requirementState(history, newest?.anyId ?? null, newest?.inboundId ?? null);
  for (const candidate of state.candidates) {
    const { source } = candidate;
    const lost = source.messageId ? sourceStatus[source.messageId] : undefined;
    if (lost) candidate.sourceUnavailable = lost;
    if (candidate.status !== 'pending') continue;
    if (lost) candidate.stale = true;
    else if (source.latestInboundMessageIdAtSelection === undefined) {
      const lastWord = newest?.inboundStoredAt;
      candidate.stale = Boolean(lastWord) && new Date(lastWord as string) > new Date(source.recordedAt);
    }
  }
  return {
    id: record.id,
    ...placeOf(record),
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
  conversationId: string;
  anyId: string | null;
  /** The customer's; one that was revoked counts no more, and a reaction says nothing. */
  inboundId: string | null;
  inboundStoredAt: Date | string | null;
}

/** By conversation. */
export async function newestMessages(
  handle: DatabaseTransaction,
  conversationIds: readonly string[],
): Promise<Map<string, NewestMessages>> {
  const newest = (
    condition: string,
  ) => `(SELECT m.id FROM messages m WHERE m.conversation_id = c.id ${condition}
    ORDER BY m.occurred_at DESC, m.id DESC LIMIT 1)`;
  const said = `AND m.direction = 'inbound' AND m.revoked_at IS NULL AND NOT ${reaction('m')}`;
  const ids = [...new Set(conversationIds)];
  const { rows } = await handle.query<NewestMessages>(
    `SELECT c.id AS "conversationId", ${newest('')} AS "anyId", i.id AS "inboundId", i.created_at AS "inboundStoredAt"
     FROM conversations c
     LEFT JOIN messages i ON i.id = ${newest(said)}
     WHERE c.id IN (${parameterList(ids, 1)})`,
    ids,
  );
  return new Map(rows.map((row) => [row.conversationId, row]));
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
