import { randomUUID } from 'node:crypto';
import { lockConversation } from '../conversations/conversation-lists.ts';
import { insertRow } from '../engine/conditional-writes.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { parameterList } from '../engine/parameter-values.ts';
import { retryTransaction } from '../engine/retry-transaction.ts';
import { dbTime, now } from '../records.ts';
import { type DraftMessage, recent, selectMessages } from './draft-messages.ts';

/** What a model gets to read of a conversation: its newest messages, and a few lines on the older ones. */
export const draftSummaries = { recent, older, summaries, saveSummary };

const BATCH = 20;

/** Covers all messages up to one of them, from where the block before it ends. */
export interface SummaryBlock {
  id: string;
  up_to_message_id: string;
  up_to_occurred_at: string;
  summary: string;
  message_count: number;
}

async function summaries(
  handle: DatabaseTransaction,
  owner: string,
  conversationId: string,
): Promise<SummaryBlock[]> {
  const { rows } = await handle.query<SummaryBlock>(
    `SELECT id, up_to_message_id, up_to_occurred_at, summary, message_count FROM conversation_ai_summaries
     WHERE owner_user_id = $1 AND conversation_id = $2 ORDER BY up_to_occurred_at, up_to_message_id`,
    [owner, conversationId],
  );
  return rows;
}

/** The next messages before `cutoff` that no block covers yet, oldest first. */
function older(
  handle: DatabaseTransaction,
  owner: string,
  conversationId: string,
  cutoff: DraftMessage,
  covered?: SummaryBlock,
): Promise<DraftMessage[]> {
  const after = covered ? 'AND (m.occurred_at > $6 OR (m.occurred_at = $6 AND m.id > $7))' : '';
  return selectMessages(
    handle,
    owner,
    conversationId,
    `AND (m.occurred_at < $3 OR (m.occurred_at = $3 AND m.id < $4)) ${after}
     ORDER BY m.occurred_at, m.id LIMIT $5`,
    [
      ...[dbTime(cutoff.occurred_at), cutoff.id, BATCH],
      ...(covered ? [dbTime(covered.up_to_occurred_at), covered.up_to_message_id] : []),
    ],
  );
}

/** The new block takes the place of those that its text has taken in. */
async function saveSummary(
  database: Database,
  owner: string,
  conversationId: string,
  block: { messages: readonly DraftMessage[]; summary: string; merged: readonly SummaryBlock[] },
): Promise<void> {
  const { messages, summary, merged } = block;
  const last = messages.at(-1);
  if (!last) return;
  const count = merged.reduce((sum, { message_count }) => sum + Number(message_count), messages.length);
  await retryTransaction(database, async (transaction) => {
    if (!(await lockConversation(transaction, owner, conversationId))) return;
    if (merged.length > 0) {
      const ids = merged.map(({ id }) => id);
      await transaction.query(
        `DELETE FROM conversation_ai_summaries WHERE owner_user_id = $1 AND id IN (${parameterList(ids, 2)})`,
        [owner, ...ids],
      );
    }
    await insertRow(transaction, 'conversation_ai_summaries', {
      id: randomUUID(),
      owner_user_id: owner,
      conversation_id: conversationId,
      up_to_message_id: last.id,
      up_to_occurred_at: last.occurred_at,
      summary,
      message_count: count,
      created_at: now(),
    });
  });
}
