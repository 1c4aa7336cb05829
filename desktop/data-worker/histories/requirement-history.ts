import {
  type RequirementAction,
  requirementActionSchema,
} from '../../../shared/crm/customer-requirements.ts';
import {
  asObject,
  type HistoryRecord,
  type HistoryRevision,
  historyConflict,
  parseJson,
  type Refuse,
  recordHistories,
  type StoredObject,
} from './record-histories.ts';
import { isManualSource, isTime, type MessageEvidence, messageEvidence } from './requirement-evidence.ts';

/** A row of `customer_requirements`. */
export type RequirementRecord = HistoryRecord;

/** A row of `customer_requirement_revisions`. */
export interface RequirementRevision extends HistoryRevision {
  field: string;
  value: string | null;
  candidate_id: string | null;
  source_json: string;
}

export function requirementConflict(recordId: string, detail: string): Error {
  return historyConflict('需求', recordId, detail);
}

export function requirementHistories(
  records: readonly RequirementRecord[],
  revisions: readonly RequirementRevision[],
): Map<RequirementRecord, RequirementRevision[]> {
  return recordHistories(records, revisions, requirementConflict, {
    noRevisions: '缺少完整历史',
    noRecord: '修订缺少主记录',
  });
}

/**
 * Checks that a record's revisions agree with one another and with the requests and sources stored with them. Gives
 * the messages on which its proposals rest, for a comparison with what is stored of the chat.
 *
 * A record that came in by a merge has the ids of its new place, while its requests keep those that they were made
 * with. Such a history is sound where it is, but must not be merged again.
 */
export function checkRequirementHistory(
  record: RequirementRecord,
  revisions: readonly RequirementRevision[],
  { mayBeMerged }: { mayBeMerged: boolean },
): MessageEvidence[] {
  const refuse = (detail: string) => requirementConflict(record.id, detail);
  const scopes: Scope[] = [
    { customerId: record.customer_id, accountId: record.account_id, conversationId: record.conversation_id },
  ];
  if (mayBeMerged && revisions[0]) scopes.push(originalScope(revisions[0], refuse));

  const evidence: MessageEvidence[] = [];
  const openCandidates = new Map<string, RequirementRevision>();
  const confirmed = new Map<string, string | null>();
  for (const [index, revision] of revisions.entries()) {
    const { request, source } = readRevision(record, revision, index, scopes, refuse);
    switch (request.action) {
      case 'manual':
        checkValue(revision, request, source, refuse);
        if (!isManualSource(source)) throw refuse('手工记录伪造消息来源');
        confirmed.set(revision.field, revision.value);
        break;
      case 'propose': {
        checkValue(revision, request, source, refuse);
        const message = messageEvidence(source);
        if (!message || message.selectedId !== request.messageId) throw refuse('来源消息快照无效');
        evidence.push(message);
        openCandidates.set(revision.id, revision);
        break;
      }
      case 'confirm':
      case 'reject': {
        const candidate = openCandidates.get(revision.candidate_id ?? '');
        if (!candidate || !decidesOn(candidate, revision, request)) {
          throw refuse('候选引用或 source_json 快照不一致');
        }
        openCandidates.delete(candidate.id);
        if (request.action === 'reject') break;
        const current = confirmed.get(revision.field) ?? candidate.value;
        if (current !== candidate.value && !request.replaceConfirmed) {
          throw refuse('冲突候选未经明确确认替换');
        }
        confirmed.set(revision.field, candidate.value);
      }
    }
  }
  return evidence;
}

type StoredRequest = RequirementAction & { customerId: string };

/** Whose requirement it is, as a request or a source names it. */
type Scope = { [Name in 'customerId' | 'accountId' | 'conversationId']?: unknown };

function namesScope(named: Scope, { customerId, accountId, conversationId }: Scope): boolean {
  return (
    named.customerId === customerId &&
    named.accountId === accountId &&
    named.conversationId === conversationId
  );
}

function originalScope({ request_json }: RequirementRevision, refuse: Refuse): Scope {
  return asObject(parseJson(request_json, () => refuse('request_json 不是有效 JSON')));
}

/** What every revision must fulfil, whatever its action. */
function readRevision(
  record: RequirementRecord,
  revision: RequirementRevision,
  index: number,
  scopes: readonly Scope[],
  refuse: Refuse,
): { request: StoredRequest; source: StoredObject } {
  const isNoJson = () => refuse('request_json/source_json 不是有效 JSON');
  const request = readRequest(parseJson(revision.request_json, isNoJson), refuse);
  const source = asObject(parseJson(revision.source_json, isNoJson));

  const owner = record.owner_user_id;
  if (
    revision.owner_user_id !== owner ||
    revision.actor_user_id !== owner ||
    revision.version !== index + 1
  ) {
    throw refuse('版本链或操作者无效');
  }
  if (!scopes.some((scope) => namesScope(request, scope))) {
    throw refuse('request_json 与原始关联不一致（已映射的二次合并请使用覆盖恢复）');
  }
  const isSameAction =
    request.requestId === revision.request_id &&
    request.expectedVersion === index &&
    request.action === revision.action &&
    request.field === revision.field &&
    (request.reason ?? null) === revision.reason;
  if (!isSameAction) throw refuse('request_json 与历史动作不一致');
  const isSoundSource =
    scopes.some((scope) => namesScope(source, scope)) &&
    source.selectedBy === owner &&
    source.engine === null &&
    isTime(source.recordedAt);
  if (!isSoundSource) throw refuse('source_json 与原始关联或提取来源不一致');
  return { request, source };
}

/** A stored request is in the form that its schema gives: trimmed, and with the defaults filled in. */
function readRequest(stored: unknown, refuse: Refuse): StoredRequest {
  const { customerId, ...action } = asObject(stored);
  const { data } = requirementActionSchema.safeParse(action);
  if (typeof customerId !== 'string' || !data) throw refuse('request_json 不符合需求写入 schema');
  const isNormalized = Object.entries(data).every(([name, value]) => action[name] === value);
  if (!isNormalized) throw refuse('request_json 含非规范化需求字段');
  return { customerId, ...data };
}

function checkValue(
  revision: RequirementRevision,
  request: StoredRequest,
  source: StoredObject,
  refuse: Refuse,
): void {
  const isSameValue =
    request.value === revision.value &&
    revision.candidate_id === null &&
    isTimeOf(source, revision) &&
    namesScope(source, request);
  if (!isSameValue) throw refuse('request_json 与字段快照不一致');
}

/** Earlier versions of the program read the clock twice, with a question to the database in between. */
function isTimeOf({ recordedAt }: StoredObject, { created_at }: RequirementRevision): boolean {
  const difference = Date.parse(created_at) - Date.parse(String(recordedAt));
  return Math.abs(difference) < 60_000;
}

function decidesOn(
  candidate: RequirementRevision,
  revision: RequirementRevision,
  request: StoredRequest,
): boolean {
  return (
    request.candidateId === candidate.id &&
    revision.field === candidate.field &&
    revision.value === candidate.value &&
    revision.source_json === candidate.source_json
  );
}
