import { randomUUID } from 'node:crypto';
import type { FollowupKind } from '../../../shared/crm/analytics.ts';
import type { Conversation } from '../../../shared/types.ts';
import { settleRefused } from '../documents/refused-documents.ts';
import { insertIfAbsent } from '../engine/conditional-writes.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import { databaseTimestamp } from '../engine/database-timestamp.ts';
import { lockShared } from '../engine/row-locks.ts';
import { confirmedSendCondition, reaction } from '../messages/message-filters.ts';
import { linkCustomer } from './customer-master.ts';
import { stableId } from './stable-id.ts';

// What happened with a customer, and when.

interface FollowupEvent {
  customerId: string;
  accountId: string;
  conversationId?: string | null;
  kind: FollowupKind;
  result?: string | null;
  occurredAt: string | Date;
  source: 'system' | 'manual';
  quoteId?: string | null;
  /** Names the fact itself, so that it is stored once however often it is reported. */
  sourceKey?: string | null;
}

/** A message that was contact with a customer, or that carried a quotation to one. */
export interface SentFact {
  message_id: string;
  quote_id: string | null;
  account_id: string;
  /** Null for a quotation whose conversation was removed. */
  conversation_id: string | null;
  contact_id: string;
  direction: 'inbound' | 'outbound';
  occurred_at: string;
}

/** Which messages under the alias `m` were contact with a customer: no imported history, no reaction and no send in doubt. */
export const isContact = `(m.imported = false AND NOT ${reaction('m')} AND (
    (m.direction = 'inbound' AND m.status NOT IN ('failed', 'queued', 'sending', 'unknown'))
    OR (m.direction = 'outbound' AND ${confirmedSendCondition('m')})))`;

/** Selects `SentFact`s. */
export const messageFacts = `
  SELECT m.id AS message_id, NULL AS quote_id, m.account_id, c.id AS conversation_id, p.id AS contact_id,
    m.direction, m.occurred_at
  FROM messages m
  JOIN conversations c ON c.id = m.conversation_id
  JOIN contacts p ON p.id = c.contact_id
  WHERE ${isContact}`;

/** Selects `SentFact`s; which message carried the quotation is for the reader to say. */
export const quoteFacts = `
  SELECT m.id AS message_id, d.id AS quote_id, m.account_id, c.id AS conversation_id, p.id AS contact_id,
    m.direction, m.occurred_at
  FROM workbench_documents d
  JOIN messages m ON m.account_id = d.account_id AND m.conversation_id = d.conversation_id
  JOIN contacts p ON p.id = d.contact_id
  LEFT JOIN conversations c ON c.id = d.conversation_id
  WHERE d.type = 'QUOTATION' AND d.status = 'sent'
    AND m.imported = false AND m.direction = 'outbound' AND ${confirmedSendCondition('m')}`;

/** Stores the event unless its fact is known already, and gives its id. */
export async function recordFollowupEvent(
  transaction: DatabaseTransaction,
  event: FollowupEvent,
): Promise<string> {
  const row = eventRow(event);
  await insertIfAbsent(transaction, 'followup_events', row);
  return row.id;
}

/** A task, or another next step, on the chat with a customer. */
interface TaskChange {
  text: string;
  completed: boolean;
  /** The times before and after, where the user moved it. */
  rescheduled?: { from: string | null; to: string | null } | undefined;
}

/** Notes for the customer's history that a task was done or moved. Account and conversation are locked already. */
export async function recordTaskChange(
  transaction: DatabaseTransaction,
  { id, accountId, contactId }: Pick<Conversation, 'id' | 'accountId' | 'contactId'>,
  { text, completed, rescheduled }: TaskChange,
): Promise<void> {
  if (!completed && !rescheduled) return;
  const customerId = await linkCustomer(transaction, contactId);
  if (!customerId) return;
  const event = {
    customerId,
    accountId,
    conversationId: id,
    occurredAt: new Date(),
    source: 'manual',
  } as const;
  if (completed) await recordFollowupEvent(transaction, { ...event, kind: 'task_done', result: text });
  if (rescheduled) {
    const result = `${text}：${rescheduled.from ?? '未定'} → ${rescheduled.to ?? '未定'}`;
    await recordFollowupEvent(transaction, { ...event, kind: 'task_rescheduled', result });
  }
}

/** Brings the facts of a message in line with its status; runs whenever that has changed. */
export async function recordMessageFact(transaction: DatabaseTransaction, messageId: string): Promise<void> {
  const { rows } = await transaction.query<SentFact>(`${messageFacts} AND m.id = $1`, [messageId]);
  const message = rows[0];
  if (!message) {
    await settleRefused(transaction, messageId);
    return forgetFailedSend(transaction, messageId);
  }
  const fact = await lockParents(transaction, message);
  await recordSentFact(transaction, fact, message.occurred_at);
}

/** Notes that the message carried the quotation to its customer. */
export async function recordQuoteFact(
  transaction: DatabaseTransaction,
  documentId: string,
  messageId: string,
): Promise<void> {
  const { rows } = await transaction.query<SentFact>(`${quoteFacts} AND d.id = $1 AND m.id = $2`, [
    documentId,
    messageId,
  ]);
  if (rows[0]) await recordSentFact(transaction, await lockParents(transaction, rows[0]));
}

/** Catches up on what happened with a contact before their number said which customer it was. */
export async function recordPastFacts(
  transaction: DatabaseTransaction,
  customerId: string,
  contactId: string,
): Promise<void> {
  const { rows: known } = await transaction.query<{ id: string }>(
    'SELECT id FROM followup_events WHERE customer_id = $1',
    [customerId],
  );
  const ids = new Set(known.map(({ id }) => id));
  for (const facts of [messageFacts, `${quoteFacts} AND m.id = d.message_id`]) {
    const { rows } = await transaction.query<SentFact>(`${facts} AND p.id = $1`, [contactId]);
    const events = rows.map((fact) => eventRow(sentEvent(fact, customerId))).filter(({ id }) => !ids.has(id));
    for (const event of events) await insertIfAbsent(transaction, 'followup_events', event);
  }
}

/** The event will refer to account and conversation, and everybody locks those before the customer. */
async function lockParents(transaction: DatabaseTransaction, fact: SentFact): Promise<SentFact> {
  await lockShared(transaction, 'channel_accounts', fact.account_id);
  const conversation = fact.conversation_id;
  const present = conversation !== null && (await lockShared(transaction, 'conversations', conversation));
  return { ...fact, conversation_id: present ? conversation : null };
}

/** Account and conversation are locked already. With a time the customer counts as seen then. */
export async function recordSentFact(
  transaction: DatabaseTransaction,
  fact: SentFact,
  seenAt?: string,
): Promise<void> {
  const customerId = await linkCustomer(transaction, fact.contact_id, seenAt);
  if (customerId) await recordFollowupEvent(transaction, sentEvent(fact, customerId));
}

/** A send that failed after all was no contact, and its quotation never arrived. */
async function forgetFailedSend(transaction: DatabaseTransaction, messageId: string): Promise<void> {
  const { rows } = await transaction.query<{ id: string; customerId: string }>(
    `SELECT e.id, e.customer_id AS "customerId" FROM messages m JOIN followup_events e ON e.account_id = m.account_id
     WHERE m.id = $1 AND m.direction = 'outbound' AND m.status = 'failed'
       AND (e.source_key = $2 OR e.source_key LIKE $3)`,
    [messageId, `outbound:${messageId}`, `quote:%:${messageId}`],
  );
  // With the customer's id, whoever follows the commits knows whose event is gone.
  for (const { id, customerId } of rows) {
    await transaction.query('DELETE FROM followup_events WHERE id = $1 AND customer_id = $2', [
      id,
      customerId,
    ]);
  }
}

function sentEvent(fact: SentFact, customerId: string): FollowupEvent {
  const { message_id, quote_id, direction } = fact;
  const kind = direction === 'inbound' ? 'message_in' : 'message_out';
  return {
    customerId,
    accountId: fact.account_id,
    conversationId: fact.conversation_id,
    kind: quote_id ? 'quote_sent' : kind,
    // Not when it was confirmed: what the customer wrote while it was leaving still waits for an answer.
    occurredAt: fact.occurred_at,
    source: 'system',
    quoteId: quote_id,
    sourceKey: quote_id ? `quote:${quote_id}:${message_id}` : `${direction}:${message_id}`,
  };
}

function eventRow(event: FollowupEvent) {
  return {
    id: event.sourceKey ? stableId(event.sourceKey) : randomUUID(),
    customer_id: event.customerId,
    account_id: event.accountId,
    conversation_id: event.conversationId,
    kind: event.kind,
    result: event.result,
    occurred_at: databaseTimestamp(event.occurredAt),
    source: event.source,
    quote_id: event.quoteId,
    source_key: event.sourceKey,
    created_at: databaseTimestamp(new Date()),
  };
}
