import { randomUUID } from 'node:crypto';
import { DomainError } from '../../../shared/domain-error.ts';
import type { ConversationTraitFeedback } from '../../../shared/intelligence/conversation-analysis.ts';
import { conversations } from '../conversations/conversations.ts';
import { columnsOf, upsert } from '../engine/conditional-writes.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import { dbTime, now } from '../records.ts';

/** The user's verdicts on the traits of a chat's analysis, one for each trait. */
export const traitFeedback = {
  listConversationTraitFeedback,
  saveConversationTraitFeedback,
  deleteConversationTraitFeedback,
};

/** The latest verdict first. */
async function listConversationTraitFeedback(
  handle: DatabaseTransaction,
  owner: string,
  conversationId: string,
): Promise<ConversationTraitFeedback[]> {
  const { rows } = await handle.query<ConversationTraitFeedback>(
    `SELECT f.id, f.conversation_id AS "conversationId", f.trait_key AS "traitKey",
       f.trait_label AS "traitLabel", f.verdict, f.correction_text AS "correctionText",
       f.actor_user_id AS "actorUserId", f.created_at AS "createdAt", f.updated_at AS "updatedAt"
     FROM conversation_trait_feedback f
     JOIN conversations c ON c.id = f.conversation_id
     JOIN channel_accounts a ON a.id = c.account_id
     WHERE f.conversation_id = $1 AND a.owner_user_id = $2 ORDER BY f.updated_at DESC`,
    [conversationId, owner],
  );
  return rows;
}

interface NewTraitFeedback
  extends Pick<ConversationTraitFeedback, 'conversationId' | 'traitKey' | 'traitLabel' | 'verdict'> {
  correctionText?: string | null | undefined;
}

async function saveConversationTraitFeedback(
  handle: DatabaseTransaction,
  owner: string,
  input: NewTraitFeedback,
): Promise<ConversationTraitFeedback> {
  const { conversationId, traitKey } = input;
  if (!(await conversations.getConversation(handle, owner, conversationId))) {
    throw new DomainError('CONVERSATION_NOT_FOUND', 404, 'Conversation not found');
  }
  const time = dbTime(now());
  const verdict = {
    trait_label: input.traitLabel,
    verdict: input.verdict,
    correction_text: input.correctionText?.trim() || null,
    actor_user_id: owner,
    updated_at: time,
  };
  await upsert(
    handle,
    'conversation_trait_feedback',
    {
      id: randomUUID(),
      conversation_id: conversationId,
      trait_key: traitKey,
      created_at: time,
      ...verdict,
    },
    ['conversation_id', 'trait_key'],
    columnsOf(verdict),
  );
  const verdicts = await listConversationTraitFeedback(handle, owner, conversationId);
  const stored = verdicts.find((known) => known.traitKey === traitKey);
  if (!stored) throw new Error('Trait feedback was not persisted');
  return stored;
}

/** False when the owner has given no verdict on this trait. */
async function deleteConversationTraitFeedback(
  handle: DatabaseTransaction,
  owner: string,
  conversationId: string,
  traitKey: string,
): Promise<boolean> {
  const verdicts = await listConversationTraitFeedback(handle, owner, conversationId);
  const feedback = verdicts.find((verdict) => verdict.traitKey === traitKey);
  if (!feedback) return false;
  await handle.query('DELETE FROM conversation_trait_feedback WHERE id = $1', [feedback.id]);
  return true;
}
