import type { RequirementAction } from './customer-requirements.ts';
import { type RequirementField, requirementFields } from './requirement-fields.ts';

/** Where a value comes from: typed, or read out of a message that the user picked. */
export interface RequirementSource {
  kind: 'manual' | 'user_selected_message';
  customerId: string;
  accountId: string;
  conversationId: string;
  messageId: string | null;
  messageBody: string | null;
  messageOccurredAt: string | null;
  latestMessageIdAtSelection: string | null;
  /** Missing in old proposals. */
  latestInboundMessageIdAtSelection?: string | null;
  recordedAt: string;
  selectedBy: string;
  engine: null;
}

export interface RequirementRevision {
  id: string;
  version: number;
  action: RequirementAction['action'];
  field: RequirementField;
  value: string | null;
  /** Of a decision: the proposal that it is about. */
  candidateId: string | null;
  source: RequirementSource;
  reason: string | null;
  actorUserId: string;
  createdAt: string;
}

export interface RequirementCandidate extends RequirementRevision {
  status: 'pending' | 'confirmed' | 'rejected';
  /** The customer has written again since it was picked. */
  stale: boolean;
  /** Something else is confirmed. */
  conflict: boolean;
  sourceUnavailable?: 'revoked' | 'missing';
}

/** What a customer wants in one conversation, as its revisions tell. */
export interface RequirementRecord {
  id: string;
  customerId: string;
  accountId: string;
  conversationId: string;
  version: number;
  confirmed: Record<RequirementField, string | null>;
  candidates: RequirementCandidate[];
  history: RequirementRevision[];
  /** Messages named by the history that can no longer be read. */
  sourceStatus: Record<string, 'revoked' | 'missing'>;
}

/** A message that a value may be taken from. */
export interface RequirementEvidence {
  id: string;
  accountId: string;
  conversationId: string;
  body: string;
  occurredAt: string;
}

/** The message that the confirmed value was taken from was revoked or is gone; the value stays. */
export function hasLostSource(
  { history, sourceStatus }: RequirementRecord,
  field: RequirementField,
): boolean {
  const decision = history.findLast(
    (revision) => revision.field === field && (revision.action === 'manual' || revision.action === 'confirm'),
  );
  return Boolean(sourceStatus[decision?.source.messageId ?? '']);
}

/** Folds the revisions, the oldest first. Only a person's word confirms a value, and the last one counts. */
export function requirementState(
  history: readonly RequirementRevision[],
  latestMessageId: string | null,
  latestInboundMessageId?: string | null,
): Pick<RequirementRecord, 'confirmed' | 'candidates'> {
  const confirmed = Object.fromEntries(
    requirementFields.map((field) => [field, null]),
  ) as RequirementRecord['confirmed'];
  const candidates: RequirementCandidate[] = [];
  for (const revision of history) {
    const { action, field, value, source } = revision;
    if (action === 'propose') {
      const picked = source.latestInboundMessageIdAtSelection;
      const stale =
        latestInboundMessageId !== undefined && picked !== undefined
          ? picked !== latestInboundMessageId
          : source.latestMessageIdAtSelection !== latestMessageId;
      candidates.push({ ...revision, status: 'pending', stale, conflict: false });
      continue;
    }
    if (action !== 'reject') confirmed[field] = value;
    const candidate = candidates.find(({ id }) => id === revision.candidateId);
    if (!candidate) continue;
    candidate.status = action === 'confirm' ? 'confirmed' : 'rejected';
    candidate.stale = false;
  }
  for (const candidate of candidates) {
    const value = confirmed[candidate.field];
    candidate.conflict = value !== null && value !== candidate.value;
  }
  return { confirmed, candidates };
}
