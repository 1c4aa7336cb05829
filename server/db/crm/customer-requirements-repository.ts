import { randomUUID } from 'node:crypto';
import { type RequirementAction, requirementRequestText } from '../../../shared/crm/customer-requirements.ts';
import type {
  RequirementCandidate,
  RequirementEvidence,
  RequirementRecord,
  RequirementSource,
} from '../../../shared/crm/requirement-state.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import { insertRow } from '../engine/conditional-writes.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { retryTransaction } from '../engine/retry-transaction.ts';
import { reaction } from '../messages/message-filters.ts';
import { dbTime, now } from '../records.ts';
import {
  type CustomerPlace,
  checkCustomer,
  checkPlace,
  lockPlace,
  PAGE,
  type Page,
  type PlacedRow,
  pageOf,
  selectRecords,
} from './customer-place.ts';
import { newestMessages, recordSnapshots, requirementsNotFound } from './requirement-rows.ts';

/** What customers want, by conversation: numbered revisions that nobody changes. */
export const customerRequirements = {
  requirementsOf,
  listRequirements,
  listRequirementEvidence,
  changeRequirements,
};

const selectRequirements = selectRecords('customer_requirements');

/** Null where nothing was written down yet. */
async function requirementsOf(
  handle: DatabaseTransaction,
  owner: string,
  place: CustomerPlace,
): Promise<RequirementRecord | null> {
  await checkPlace(handle, owner, place, requirementsNotFound);
  const record = await findRecord(handle, owner, place);
  return record ? snapshotOf(handle, record) : null;
}

/** All conversations of a customer, page by page. */
async function listRequirements(
  handle: DatabaseTransaction,
  owner: string,
  customerId: string,
  cursor?: string,
): Promise<Page<RequirementRecord>> {
  await checkCustomer(handle, owner, customerId, requirementsNotFound);
  const records = async (condition: string, id: string) => {
    const { rows } = await handle.query<PlacedRow>(
      `${selectRequirements}
       WHERE contacts.customer_id = $1 AND record.owner_user_id = $2 AND record.id ${condition} $3
       ORDER BY record.id LIMIT ${PAGE + 1}`,
      [customerId, owner, id],
    );
    return rows;
  };
  if (cursor && (await records('=', cursor)).length === 0) throw requirementsNotFound();
  const { items, nextCursor } = pageOf(await records('>', cursor ?? ''));
  return { items: await recordSnapshots(handle, items), nextCursor };
}

/** Messages that may be picked for a proposal, the newest first. */
async function listRequirementEvidence(
  handle: DatabaseTransaction,
  owner: string,
  place: CustomerPlace,
  cursor?: string,
): Promise<Page<RequirementEvidence>> {
  await checkPlace(handle, owner, place, requirementsNotFound);
  const { accountId, conversationId } = place;
  const from = cursor && (await findMessage(handle, place, cursor));
  if (cursor && !from) throw requirementsNotFound();
  const { rows } = await handle.query<MessageRow>(
    `SELECT id, body, occurred_at FROM messages
     WHERE conversation_id = $1 AND account_id = $2 AND body <> '' AND revoked_at IS NULL
       AND NOT ${reaction('messages')}
       ${from ? 'AND (occurred_at < $3 OR (occurred_at = $3 AND id < $4))' : ''}
     ORDER BY occurred_at DESC, id DESC LIMIT ${PAGE + 1}`,
    [conversationId, accountId, ...(from ? [dbTime(isoTime(from.occurred_at)), from.id] : [])],
  );
  const { items, nextCursor } = pageOf(rows);
  return {
    items: items.map(({ id, body, occurred_at }) => ({
      id,
      accountId,
      conversationId,
      body,
      occurredAt: isoTime(occurred_at),
    })),
    nextCursor,
  };
}

/** Adds one revision. The same request again changes nothing, and is answered as the first one was. */
function changeRequirements(
  database: Database,
  owner: string,
  customerId: string,
  action: RequirementAction,
): Promise<RequirementRecord> {
  const { accountId, conversationId } = action;
  return retryTransaction(database, async (transaction) => {
    const place = { customerId, accountId, conversationId };
    await lockPlace(transaction, owner, place, requirementsNotFound);
    const known = await findRecord(transaction, owner, place);
    // A history names one customer for ever, also after the number was corrected.
    const subject = known?.customer_id ?? customerId;
    const requestText = requirementRequestText(subject, action);
    const repeated = await findRepeated(transaction, owner, action.requestId, requestText, known);
    if (repeated) return repeated;

    const message = action.messageId ? await findMessage(transaction, place, action.messageId) : undefined;
    if (action.action === 'propose' && (!message || message.revoked_at)) throw requirementsNotFound();
    const record = known ?? (await beginRecord(transaction, owner, place, action.expectedVersion));
    const current = await snapshotOf(transaction, record);
    if (current.version !== action.expectedVersion) {
      throw new DomainError('REQUIREMENTS_VERSION_CONFLICT', 409, '需求已更新，请刷新后核对，输入未保存');
    }
    // Read once: a merge compares the two.
    const time = now();
    const named = { ...place, customerId: subject };
    const change = { owner, place: named, current, message, recordedAt: time };
    const { source, value } = await contentOf(transaction, action, change);
    const { requestId, field, candidateId = null, reason = null } = action;
    await insertRow(transaction, 'customer_requirement_revisions', {
      id: randomUUID(),
      record_id: record.id,
      owner_user_id: owner,
      version: current.version + 1,
      action: action.action,
      field,
      value,
      candidate_id: candidateId,
      source_json: JSON.stringify(source),
      reason,
      actor_user_id: owner,
      created_at: time,
      request_id: requestId,
      request_json: requestText,
    });
    return snapshotOf(transaction, record);
  });
}

async function findRepeated(
  transaction: DatabaseTransaction,
  owner: string,
  requestId: string,
  requestText: string,
  record: PlacedRow | undefined,
): Promise<RequirementRecord | null> {
  const { rows } = await transaction.query<{ request_json: string; record_id: string }>(
    'SELECT request_json, record_id FROM customer_requirement_revisions WHERE owner_user_id = $1 AND request_id = $2',
    [owner, requestId],
  );
  const [stored] = rows;
  if (!stored) return null;
  if (stored.request_json !== requestText) {
    throw new DomainError('REQUIREMENTS_REQUEST_CONFLICT', 409, '请求编号已用于其他内容');
  }
  if (record?.id !== stored.record_id) throw requirementsNotFound();
  return snapshotOf(transaction, record);
}

async function beginRecord(
  transaction: DatabaseTransaction,
  owner: string,
  place: CustomerPlace,
  expectedVersion: number,
): Promise<PlacedRow> {
  if (expectedVersion !== 0) {
    throw new DomainError('REQUIREMENTS_VERSION_CONFLICT', 409, '需求已更新，请刷新');
  }
  const { customerId, accountId, conversationId } = place;
  const row = {
    id: randomUUID(),
    owner_user_id: owner,
    customer_id: customerId,
    account_id: accountId,
    conversation_id: conversationId,
  };
  await insertRow(transaction, 'customer_requirements', { ...row, created_at: now() });
  return { ...row, present_customer_id: customerId };
}

/** A decision takes over what was proposed. */
async function contentOf(
  transaction: DatabaseTransaction,
  action: RequirementAction,
  change: {
    owner: string;
    place: CustomerPlace;
    current: RequirementRecord;
    /** The one that was picked for a proposal. */
    message: MessageRow | undefined;
    recordedAt: string;
  },
): Promise<{ source: RequirementSource; value: string | null }> {
  if (action.action === 'confirm' || action.action === 'reject') {
    return candidateFor(action, change.current.candidates);
  }
  const { owner, place, message, recordedAt } = change;
  const source: RequirementSource = {
    kind: 'manual',
    ...place,
    messageId: null,
    messageBody: null,
    messageOccurredAt: null,
    latestMessageIdAtSelection: null,
    recordedAt,
    selectedBy: owner,
    engine: null,
  };
  if (action.action === 'manual') return { source, value: action.value };
  if (!message?.body.trim()) throw requirementsNotFound();
  const newest = (await newestMessages(transaction, [place.conversationId])).get(place.conversationId);
  return {
    source: {
      ...source,
      kind: 'user_selected_message',
      messageId: message.id,
      messageBody: message.body,
      messageOccurredAt: isoTime(message.occurred_at),
      latestMessageIdAtSelection: newest?.anyId ?? null,
      latestInboundMessageIdAtSelection: newest?.inboundId ?? null,
    },
    value: action.value,
  };
}

function candidateFor(action: RequirementAction, candidates: RequirementCandidate[]): RequirementCandidate {
  const candidate = candidates.find(({ id, field }) => id === action.candidateId && field === action.field);
  if (!candidate) throw requirementsNotFound();
  if (candidate.status !== 'pending') {
    throw new DomainError('REQUIREMENTS_CANDIDATE_RESOLVED', 409, '该候选已经处理');
  }
  if (action.action === 'reject') return candidate;
  if (candidate.sourceUnavailable) throw requirementsNotFound();
  if (candidate.stale) {
    throw new DomainError('REQUIREMENTS_STALE', 409, '已有更新消息，请重新选取原消息核对并建立候选');
  }
  if (candidate.conflict && !action.replaceConfirmed) {
    throw new DomainError('REQUIREMENTS_CONFIRMED_CONFLICT', 409, '候选与人工确认值冲突，须明确确认替换');
  }
  return candidate;
}

/** Where a number was corrected before its records followed, a conversation has one under each: the newest counts. */
async function findRecord(
  handle: DatabaseTransaction,
  owner: string,
  { customerId, accountId, conversationId }: CustomerPlace,
): Promise<PlacedRow | undefined> {
  const { rows } = await handle.query<PlacedRow>(
    `${selectRequirements}
     WHERE record.owner_user_id = $1 AND contacts.customer_id = $2 AND record.account_id = $3
       AND record.conversation_id = $4
     ORDER BY record.created_at DESC, record.id LIMIT 1`,
    [owner, customerId, accountId, conversationId],
  );
  return rows[0];
}

async function snapshotOf(handle: DatabaseTransaction, record: PlacedRow): Promise<RequirementRecord> {
  const [snapshot] = await recordSnapshots(handle, [record]);
  return snapshot as RequirementRecord;
}

interface MessageRow {
  id: string;
  body: string;
  occurred_at: Date | string;
  revoked_at: unknown;
}

async function findMessage(
  handle: DatabaseTransaction,
  { accountId, conversationId }: CustomerPlace,
  id: string,
): Promise<MessageRow | undefined> {
  const { rows } = await handle.query<MessageRow>(
    `SELECT id, body, occurred_at, revoked_at FROM messages
     WHERE id = $1 AND conversation_id = $2 AND account_id = $3`,
    [id, conversationId, accountId],
  );
  return rows[0];
}

const isoTime = (time: Date | string) => new Date(time).toISOString();
