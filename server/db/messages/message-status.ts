import type { Message, MessageStatus } from '../../../shared/types.ts';
import { chatNow } from '../chat-time.ts';
import { recordMessageFact } from '../crm/followup-facts.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { retryTransaction } from '../engine/retry-transaction.ts';
import { dbTime, now } from '../records.ts';
import { confirmedSendCondition, idWhenQueued, refusedSendCondition } from './message-filters.ts';
import { existingMessage, messageOfAnyOwner } from './message-rows.ts';

export const messageStatus = {
  updateMessageStatus,
  updateUnconfirmedMessageStatus,
  updateMessageStatusMonotonic,
  rejectUnsentReceptionMessage,
  markMessageRevoked,
  recordMessageFollowup,
};

/**
 * How far a message has come. A channel's reports arrive in any order and only ever move it up. A refusal comes after the
 * message was taken, but who has it on the phone has it: nobody may send it again.
 */
const ranks = { queued: 0, sending: 1, unknown: 1, accepted: 2, sent: 2, failed: 3, delivered: 4, read: 5 };

/** For those who know the truth: the channel's answer to a send, and the user. */
async function updateMessageStatus(
  database: Database,
  id: string,
  status: MessageStatus,
  providerMessageId?: string | null,
  confirmedAt: string = chatNow(),
): Promise<Message | null> {
  await setStatus(database, id, { status, providerMessageId, confirmedAt });
  return messageOfAnyOwner(database, id);
}

/** For the send queue, which may be behind the channel: leaves a confirmed send as it is, and no refusal in doubt. */
async function updateUnconfirmedMessageStatus(
  database: Database,
  id: string,
  status: MessageStatus,
  providerMessageId?: string | null,
  confirmedAt: string = chatNow(),
): Promise<Message> {
  const known = [confirmedSendCondition('messages')];
  if (status === 'unknown') known.push(refusedSendCondition('messages'));
  const condition = `NOT (${known.join(' OR ')})`;
  await setStatus(database, id, { status, providerMessageId, confirmedAt }, condition);
  return existingMessage(database, id);
}

/** For the reports of a channel. */
async function updateMessageStatusMonotonic(
  database: Database,
  id: string,
  status: MessageStatus,
): Promise<Message> {
  const final = statusesAbove(status).map((above) => `'${above}'`);
  await setStatus(database, id, { status, confirmedAt: chatNow() }, `status NOT IN (${final.join(', ')})`);
  return existingMessage(database, id);
}

/** The states that a report of this status does not change. */
function statusesAbove(status: MessageStatus): string[] {
  // One that nobody knows stands below all others.
  const rank = ranks[status] ?? -1;
  return Object.keys(ranks).filter((other) => ranks[other as MessageStatus] >= rank);
}

interface StatusChange {
  status: MessageStatus;
  providerMessageId?: string | null | undefined;
  confirmedAt: string;
}

/** The condition is tested on the row as it stands at that moment, in the statement that changes it. */
async function setStatus(
  database: Database,
  id: string,
  { status, providerMessageId, confirmedAt }: StatusChange,
  condition = 'true',
): Promise<void> {
  // MySQL assigns from left to right: what reads the old row comes first.
  await database.query(
    `UPDATE messages SET
       sent_at = CASE
         WHEN $2::text = 'failed' THEN NULL
         WHEN $2 IN ('sent', 'delivered', 'read')
           OR ($2 = 'accepted' AND COALESCE($3, provider_message_id, '') <> '') THEN COALESCE(sent_at, $4)
         ELSE sent_at END,
       provider_message_id = CASE WHEN $2 = 'queued' THEN ${idWhenQueued}
         ELSE COALESCE($3, provider_message_id) END,
       status = $2
     WHERE id = $1 AND ${condition}`,
    [id, status, providerMessageId || null, dbTime(confirmedAt)],
  );
  await recordMessageFollowup(database, id);
}

/** For a reception that was called off before anything was asked of the channel. */
async function rejectUnsentReceptionMessage(handle: DatabaseTransaction, id: string): Promise<Message> {
  await handle.query(
    `UPDATE messages SET status = 'failed', provider_message_id = NULL WHERE id = $1 AND status = 'sending'`,
    [id],
  );
  return existingMessage(handle, id);
}

/** The caller deletes the attachment's file. */
async function markMessageRevoked(handle: DatabaseTransaction, id: string): Promise<Message> {
  await handle.query(
    `UPDATE messages SET revoked_at = $2, body = '你撤回了一条消息', media_storage_key = NULL,
       media_expires_at = NULL, media_file_name = NULL, media_mime_type = NULL, media_size_bytes = NULL
     WHERE id = $1`,
    [id, dbTime(now())],
  );
  return existingMessage(handle, id);
}

/** Brings the customer's history in line with the message. */
async function recordMessageFollowup(database: Database, id: string): Promise<void> {
  await retryTransaction(database, (transaction) => recordMessageFact(transaction, id));
}
