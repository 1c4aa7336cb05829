import { DomainError } from '../../../shared/domain-error.ts';
import { confirmedSend, mayHaveLeft } from '../../../shared/messages/send-state.ts';
import type { Message, MessageDirection, MessageStatus } from '../../../shared/types.ts';
import { chatNow } from '../chat-time.ts';
import { updateRow } from '../engine/conditional-writes.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { retryTransaction } from '../engine/retry-transaction.ts';
import { dbTime } from '../records.ts';
import {
  accountedMessage,
  insertMessage,
  type NewMessage,
  noteInConversation,
} from './message-accounting.ts';

/** One send is one message, however often it is recorded: before the channel is called, after, and on a retry. */
export const outgoingMessages = { upsertOutgoingMessage, claimSend };

interface StoredSend {
  id: string;
  conversation_id: string;
  direction: MessageDirection;
  status: MessageStatus;
  provider_message_id: string | null;
  source_language: string | null;
  occurred_at: string;
  sent_at: string | null;
}

type OutgoingMessage = NewMessage & { clientMessageId: string };
type SendToClaim = Omit<OutgoingMessage, 'status'>;

export function clientMessageConflict(): DomainError {
  return new DomainError('CLIENT_MESSAGE_CONFLICT', 409, '这条发送记录属于另一个会话，请勿复用消息编号');
}

function upsertOutgoingMessage(database: Database, input: OutgoingMessage): Promise<Message> {
  return storeSend(database, input, () => true) as Promise<Message>;
}

/**
 * Stores that a message is about to leave. Of all who want to send it, also on other servers, one gets it: the others get
 * null, as everybody does for a message that may have left. When that server dies, the message stays in doubt.
 */
function claimSend(database: Database, input: SendToClaim): Promise<Message | null> {
  return storeSend(database, { ...input, status: 'sending' }, (stored) => !mayHaveLeft(stored));
}

async function storeSend(
  database: Database,
  input: OutgoingMessage,
  mayContinue: (stored: { status: MessageStatus; providerMessageId: string | null }) => boolean,
): Promise<Message | null> {
  return retryTransaction(database, async (transaction) => {
    const row = await insertMessage(transaction, input, ['account_id', 'client_message_id']);
    const stored = await lockSend(transaction, input);
    const occurredAt = row?.occurredAt ?? chatNow();
    if (!row && !stored) throw new Error('Conversation not found');
    if (stored?.conversation_id !== input.conversationId || stored.direction !== 'outbound') {
      throw clientMessageConflict();
    }
    if (stored.id === row?.id) await noteInConversation(transaction, input, occurredAt);
    else {
      const { status, provider_message_id: providerMessageId } = stored;
      if (!mayContinue({ status, providerMessageId })) return null;
      await continueSend(transaction, stored, input, occurredAt);
    }
    return accountedMessage(transaction, stored.id);
  });
}

async function lockSend(
  transaction: DatabaseTransaction,
  { accountId, clientMessageId }: OutgoingMessage,
): Promise<StoredSend | undefined> {
  const { rows } = await transaction.query<StoredSend>(
    `SELECT id, conversation_id, direction, status, provider_message_id, source_language, occurred_at, sent_at
     FROM messages WHERE account_id = $1 AND client_message_id = $2 FOR UPDATE`,
    [accountId, clientMessageId],
  );
  return rows[0];
}

/** What is known to have left stays so, and what may have left only changes once that is known. */
async function continueSend(
  transaction: DatabaseTransaction,
  stored: StoredSend,
  input: OutgoingMessage,
  occurredAt: string,
): Promise<void> {
  const known = { status: stored.status, providerMessageId: stored.provider_message_id };
  const given = { status: input.status, providerMessageId: input.providerMessageId || null };
  const left = confirmedSend(known);
  const inDoubt = stored.status === 'unknown' && !confirmedSend(given);
  const isRefused = stored.status === 'failed' && known.providerMessageId && given.status === 'unknown';
  const next = left
    ? { status: known.status, providerMessageId: known.providerMessageId ?? given.providerMessageId }
    : {
        status: inDoubt || isRefused ? stored.status : given.status,
        providerMessageId: given.providerMessageId ?? known.providerMessageId,
      };
  let sentAt = stored.sent_at;
  if (next.status === 'failed') sentAt = null;
  else if (confirmedSend(next)) sentAt ??= left ? stored.occurred_at : occurredAt;
  // It may have waited for hours, and the customer gets it now.
  const leavesNow = next.status === 'sending';
  if (leavesNow) await noteInConversation(transaction, input, occurredAt);
  await updateRow(transaction, 'messages', stored.id, {
    status: next.status,
    provider_message_id: next.providerMessageId,
    source_language: stored.source_language ?? input.sourceLanguage,
    occurred_at: dbTime(leavesNow ? occurredAt : stored.occurred_at),
    sent_at: sentAt && dbTime(sentAt),
  });
}
