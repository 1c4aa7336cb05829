import { randomUUID } from 'node:crypto';
import type {
  RequirementRecord,
  RequirementRevision,
} from '../../desktop/data-worker/histories/requirement-history.ts';
import { type RequirementAction, requirementRequestText } from '../../shared/crm/customer-requirements.ts';
import type { Message } from '../../shared/types.ts';

type Step = Partial<RequirementAction> & {
  /** The proposal's evidence, which is also the newest message then. */
  message?: Pick<Message, 'id' | 'body' | 'occurredAt'>;
  /** Of a confirmation or rejection: the step that made the proposal, counted from 0. */
  proposal?: number;
};

export function buildRequirementRecord(given: Partial<RequirementRecord> = {}): RequirementRecord {
  const ids = { id: randomUUID(), owner_user_id: randomUUID(), customer_id: randomUUID() };
  return { ...ids, account_id: randomUUID(), conversation_id: randomUUID(), ...given };
}

/** The revisions that a record gets when a person takes these steps one after another. */
export function buildRequirementRevisions(
  record: RequirementRecord,
  steps: readonly Step[],
): RequirementRevision[] {
  const scope = { accountId: record.account_id, conversationId: record.conversation_id };
  const revisions: RequirementRevision[] = [];
  for (const [index, { message, proposal, ...given }] of steps.entries()) {
    const candidate = proposal === undefined ? undefined : revisions[proposal];
    const action: RequirementAction = {
      ...scope,
      requestId: randomUUID(),
      expectedVersion: index,
      action: message ? 'propose' : 'manual',
      field: 'product',
      value: null,
      replaceConfirmed: false,
      ...(message && { messageId: message.id }),
      ...(candidate && { candidateId: candidate.id }),
      ...given,
    };
    const created_at = new Date(Date.UTC(2026, 0, 5, 9, index)).toISOString();
    const source = {
      kind: message ? 'user_selected_message' : 'manual',
      customerId: record.customer_id,
      ...scope,
      messageId: message?.id ?? null,
      messageBody: message?.body ?? null,
      messageOccurredAt: message?.occurredAt ?? null,
      latestMessageIdAtSelection: message?.id ?? null,
      recordedAt: created_at,
      selectedBy: record.owner_user_id,
      engine: null,
    };
    revisions.push({
      id: randomUUID(),
      record_id: record.id,
      owner_user_id: record.owner_user_id,
      version: index + 1,
      action: action.action,
      field: action.field,
      value: candidate ? candidate.value : action.value,
      candidate_id: action.candidateId ?? null,
      source_json: candidate ? candidate.source_json : JSON.stringify(source),
      reason: action.reason ?? null,
      actor_user_id: record.owner_user_id,
      created_at,
      request_id: action.requestId,
      request_json: requirementRequestText(record.customer_id, action),
    });
  }
  return revisions;
}
