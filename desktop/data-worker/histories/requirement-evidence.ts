import type { DatabaseTransaction } from '../../../server/db/engine/database.ts';
import { parameterList } from '../../../server/db/engine/parameter-values.ts';

/** The chat message that a proposal was taken from, as it was then. */
export interface MessageEvidence {
  selectedId: string;
  body: string;
  occurredAt: string;
  /** The newest message of the conversation at that time. */
  latestId: string;
}

/** The columns of `messages` by which evidence is checked. */
interface StoredMessage {
  id: string;
  account_id: string;
  conversation_id: string;
  provider_message_id: string | null;
  direction: string;
  body: string;
  occurred_at: string;
  revoked_at: string | null;
}

/** What a revoked message says in place of its text. */
const revokedBody = '你撤回了一条消息';

export function isTime(value: unknown): value is string {
  return typeof value === 'string' && !Number.isNaN(Date.parse(value));
}

/** What a person typed in rests on no message. */
export function isManualSource(source: Record<string, unknown>): boolean {
  const { kind, messageId, messageBody, messageOccurredAt, latestMessageIdAtSelection } = source;
  const message = [messageId, messageBody, messageOccurredAt, latestMessageIdAtSelection];
  return kind === 'manual' && message.every((value) => value === null);
}

/** Undefined when the source names no message in full. */
export function messageEvidence(source: Record<string, unknown>): MessageEvidence | undefined {
  const { kind, messageId, messageBody, messageOccurredAt, latestMessageIdAtSelection } = source;
  const isComplete =
    kind === 'user_selected_message' &&
    typeof messageId === 'string' &&
    typeof messageBody === 'string' &&
    isTime(messageOccurredAt) &&
    typeof latestMessageIdAtSelection === 'string';
  if (!isComplete) return undefined;
  return {
    selectedId: messageId,
    body: messageBody,
    occurredAt: messageOccurredAt,
    latestId: latestMessageIdAtSelection,
  };
}

/** One statement takes at most 65,535 parameters. */
const MESSAGES_PER_QUERY = 10_000;

/** The messages that the evidence names, as far as they are stored. */
export async function readMessages(
  handle: DatabaseTransaction,
  evidence: readonly MessageEvidence[],
): Promise<Map<string, StoredMessage>> {
  const ids = [...new Set(evidence.flatMap(({ selectedId, latestId }) => [selectedId, latestId]))];
  const messages = new Map<string, StoredMessage>();
  for (let first = 0; first < ids.length; first += MESSAGES_PER_QUERY) {
    const some = ids.slice(first, first + MESSAGES_PER_QUERY);
    const { rows } = await handle.query<StoredMessage>(
      `SELECT id, account_id, conversation_id, provider_message_id, direction, body, occurred_at, revoked_at
         FROM messages WHERE id IN (${parameterList(some, 1)})`,
      some,
    );
    for (const message of rows) messages.set(message.id, message);
  }
  return messages;
}

/**
 * Says what speaks against the evidence in the messages that are stored, or nothing. A message may have been removed
 * or revoked since.
 */
export function contradiction(
  evidence: MessageEvidence,
  place: { account_id: string; conversation_id: string },
  messages: ReadonlyMap<string, StoredMessage>,
): string | undefined {
  const isHere = (message: StoredMessage) =>
    message.account_id === place.account_id && message.conversation_id === place.conversation_id;
  const selected = messages.get(evidence.selectedId);
  if (selected && !(isHere(selected) && isAsRecorded(selected, evidence))) return '来源消息与快照不一致';
  const latest = messages.get(evidence.latestId);
  return latest && !isHere(latest) ? '选取时消息基线不一致' : undefined;
}

function isAsRecorded(message: StoredMessage, { body, occurredAt }: MessageEvidence): boolean {
  const isRevoked = message.revoked_at !== null && message.body === revokedBody;
  const isSameTime = new Date(message.occurred_at).toISOString() === occurredAt;
  return isSameTime && (isRevoked || message.body === body);
}
