import { randomUUID } from 'node:crypto';
import type {
  ConversationAnalysis,
  ConversationFollowUp,
  FollowUpStatus,
} from '../../../shared/intelligence/conversation-analysis.ts';
import type { Conversation } from '../../../shared/types.ts';
import { conversations } from '../conversations/conversations.ts';
import { recordTaskChange } from '../crm/followup-facts.ts';
import { insertIfAbsent, updateRow } from '../engine/conditional-writes.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { parameterList, type SqlValue } from '../engine/parameter-values.ts';
import { retryTransaction } from '../engine/retry-transaction.ts';
import { lockShared } from '../engine/row-locks.ts';
import { dbTime, now, parseJsonArray, type Stored } from '../records.ts';

/**
 * The steps that analyses suggest, and what the user made of them. One that the next analysis withdraws is dismissed, too, and
 * goes after a day: each new message of the customer renews all that is open.
 */
export const conversationFollowups = {
  listConversationFollowups,
  updateConversationFollowupStatus,
  restoreConversationFollowupsByTraitKey,
};

/** Those that are open, by time, and then those that the user has decided on. */
function listConversationFollowups(
  handle: DatabaseTransaction,
  owner: string,
  conversationId: string,
): Promise<ConversationFollowUp[]> {
  return select(handle, 'f.conversation_id = $1 AND a.owner_user_id = $2', [conversationId, owner]);
}

async function select(
  handle: DatabaseTransaction,
  condition: string,
  params: readonly SqlValue[],
): Promise<ConversationFollowUp[]> {
  // One analysis often gives all its suggestions the same times. "high", "medium" and "normal" happen to sort
  // as they should.
  const { rows } = await handle.query<Stored<ConversationFollowUp, 'evidenceMessageIds'>>(
    `SELECT f.id, f.conversation_id AS "conversationId", f.analysis_id AS "analysisId",
       f.source_key AS "sourceKey", f.title, f.reason, f.priority, f.due_at AS "dueAt", f.status,
       f.evidence_message_ids_json AS "evidenceMessageIds", f.completed_at AS "completedAt",
       f.created_at AS "createdAt", f.updated_at AS "updatedAt"
     FROM conversation_followups f
     JOIN conversations c ON c.id = f.conversation_id
     JOIN channel_accounts a ON a.id = c.account_id
     WHERE ${condition}
     ORDER BY CASE WHEN f.status = 'pending' THEN 0 ELSE 1 END, f.due_at, f.created_at, f.priority,
       f.source_key`,
    params,
  );
  return rows.map((row) => ({ ...row, evidenceMessageIds: parseJsonArray(row.evidenceMessageIds) }));
}

export type SuggestedFollowUp = Pick<
  ConversationFollowUp,
  'sourceKey' | 'title' | 'reason' | 'priority' | 'dueAt' | 'evidenceMessageIds'
>;

/** So long may a page show a step that was withdrawn, and the user still complete it. */
const WITHDRAWN_KEPT_MS = 24 * 3_600_000;

/**
 * Open suggestions follow the newest analysis; what the user completed or dismissed stays as it is. Gives all that there is
 * of the chat then.
 */
export async function refreshFollowups(
  handle: DatabaseTransaction,
  { id: analysisId, conversationId }: ConversationAnalysis,
  suggestions: readonly SuggestedFollowUp[],
): Promise<ConversationFollowUp[]> {
  const time = dbTime(now());
  await handle.query('DELETE FROM conversation_followups WHERE conversation_id = $1 AND withdrawn_at < $2', [
    conversationId,
    dbTime(Date.parse(time.iso) - WITHDRAWN_KEPT_MS),
  ]);
  const sourceKeys = suggestions.map((suggestion) => suggestion.sourceKey);
  // The messages behind a suggestion may be all that the customer ever wrote.
  await handle.query(
    `UPDATE conversation_followups
     SET status = 'dismissed', withdrawn_at = $2, updated_at = $2, evidence_message_ids_json = '[]'
     WHERE conversation_id = $1 AND status = 'pending'
       ${sourceKeys.length > 0 ? `AND source_key NOT IN (${parameterList(sourceKeys, 3)})` : ''}`,
    [conversationId, time, ...sourceKeys],
  );
  for (const suggestion of suggestions) {
    const { sourceKey, title, reason, priority } = suggestion;
    const dueAt = dbTime(suggestion.dueAt);
    const evidence = JSON.stringify(suggestion.evidenceMessageIds);
    await insertIfAbsent(
      handle,
      'conversation_followups',
      {
        id: randomUUID(),
        conversation_id: conversationId,
        analysis_id: analysisId,
        source_key: sourceKey,
        title,
        reason,
        priority,
        due_at: dueAt,
        status: 'pending',
        evidence_message_ids_json: evidence,
        created_at: time,
        updated_at: time,
      },
      ['conversation_id', 'source_key'],
    );
    await handle.query(
      `UPDATE conversation_followups SET analysis_id = $3, title = $4, reason = $5, priority = $6, due_at = $7,
         evidence_message_ids_json = $8, updated_at = $9, status = 'pending', withdrawn_at = NULL
       WHERE conversation_id = $1 AND source_key = $2 AND (status = 'pending' OR withdrawn_at IS NOT NULL)`,
      [conversationId, sourceKey, analysisId, title, reason, priority, dueAt, evidence, time],
    );
  }
  return select(handle, 'f.conversation_id = $1', [conversationId]);
}

/** Sets the status and, when one is given, the due time; the customer's history tells of both. */
async function updateConversationFollowupStatus(
  database: Database,
  owner: string,
  id: string,
  status: FollowUpStatus,
  dueAt?: string | null,
): Promise<ConversationFollowUp | null> {
  const [followup] = await select(database, 'f.id = $1 AND a.owner_user_id = $2', [id, owner]);
  const conversation =
    followup && (await conversations.getConversation(database, owner, followup.conversationId));
  if (!conversation) return null;
  await retryTransaction(database, (transaction) =>
    changeStatus(transaction, id, conversation, status, dueAt),
  );
  const [changed] = await select(database, 'f.id = $1 AND a.owner_user_id = $2', [id, owner]);
  return changed ?? null;
}

/** What was decided stays for good: with the newest of the messages behind it, not with all of a long chat. */
const EVIDENCE_KEPT = 30;

async function changeStatus(
  transaction: DatabaseTransaction,
  id: string,
  conversation: Conversation,
  status: FollowUpStatus,
  dueAt: string | null | undefined,
): Promise<void> {
  // The events refer to both, and everybody locks those before a follow-up and the customer.
  await lockShared(transaction, 'channel_accounts', conversation.accountId);
  await lockShared(transaction, 'conversations', conversation.id);
  const { rows } = await transaction.query<{
    title: string;
    status: FollowUpStatus;
    due_at: string;
    evidence: string;
  }>(
    `SELECT title, status, due_at, evidence_message_ids_json AS evidence FROM conversation_followups
     WHERE id = $1 FOR UPDATE`,
    [id],
  );
  const [stored] = rows;
  if (!stored) return;
  const time = dbTime(now());
  const completed = status === 'completed' && stored.status !== 'completed';
  const newDueAt = dueAt && Date.parse(dueAt) !== Date.parse(stored.due_at) ? dueAt : undefined;
  await updateRow(transaction, 'conversation_followups', id, {
    status,
    due_at: newDueAt && dbTime(newDueAt),
    completed_at: status === 'completed' ? (completed ? time : undefined) : null,
    withdrawn_at: null,
    evidence_message_ids_json: JSON.stringify(parseJsonArray(stored.evidence).slice(-EVIDENCE_KEPT)),
    updated_at: time,
  });
  await recordTaskChange(transaction, conversation, {
    text: stored.title,
    completed,
    rescheduled: newDueAt ? { from: stored.due_at, to: newDueAt } : undefined,
  });
}

/** Takes back the dismissals under a trait; the next analysis drops again what it does not suggest. */
async function restoreConversationFollowupsByTraitKey(
  handle: DatabaseTransaction,
  owner: string,
  conversationId: string,
  traitKey: string,
): Promise<void> {
  await handle.query(
    `UPDATE conversation_followups SET status = 'pending', withdrawn_at = NULL, updated_at = $4
     WHERE conversation_id = $2 AND status = 'dismissed' AND POSITION($3 IN source_key) = 1
       AND conversation_id IN (
         SELECT c.id FROM conversations c JOIN channel_accounts a ON a.id = c.account_id WHERE a.owner_user_id = $1
       )`,
    [owner, conversationId, `${traitKey}:`, dbTime(now())],
  );
}
