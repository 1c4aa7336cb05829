import { randomUUID } from 'node:crypto';
import type {
  ExplanationLines,
  MessageExplanation,
} from '../../../shared/explanations/message-explanation.ts';
import type { MessageDirection } from '../../../shared/types.ts';
import { bindStores } from '../bind-stores.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { isUniqueViolation } from '../engine/unique-violation.ts';
import { now, requireOwner } from '../records.ts';

/** What an explanation belongs to: another model explains the same message anew. */
export interface ExplanationKey {
  owner: string;
  messageId: string;
  providerId: string;
  model: string;
}

export interface ContextMessage {
  id: string;
  body: string;
  direction: MessageDirection;
}

/** Longer than any call to a model takes: who holds a claim for so long has died with it. */
const CLAIM_MS = 60_000;

const ofKey = 'owner_user_id = $1 AND message_id = $2 AND provider_id = $3 AND model = $4';

function parametersOf({ owner, messageId, providerId, model }: ExplanationKey): string[] {
  requireOwner(owner);
  return [owner, messageId, providerId, model];
}

/** Without a question while somebody is still asking the model. */
async function read(handle: DatabaseTransaction, key: ExplanationKey): Promise<MessageExplanation | null> {
  const { rows } = await handle.query<MessageExplanation>(
    `SELECT id, message_id AS "messageId", provider_id AS "providerId", model, question, subtext, caution,
       created_at AS "createdAt"
     FROM ai_message_explanations WHERE ${ofKey}`,
    parametersOf(key),
  );
  return rows[0] ?? null;
}

/** Forgets what was explained; whoever is explaining it just now goes on. */
async function invalidate(handle: DatabaseTransaction, key: ExplanationKey): Promise<void> {
  const condition = `${ofKey} AND question <> ''`;
  await handle.query(`DELETE FROM ai_message_explanations WHERE ${condition}`, parametersOf(key));
}

/** The right to ask the model, for one of all servers on this database; null when another has it. */
async function claim(handle: DatabaseTransaction, key: ExplanationKey): Promise<string | null> {
  const parameters = parametersOf(key);
  await handle.query(
    `DELETE FROM ai_message_explanations WHERE ${ofKey} AND question = '' AND created_at < $5`,
    [...parameters, new Date(Date.now() - CLAIM_MS).toISOString()],
  );
  const id = randomUUID();
  try {
    await handle.query(
      `INSERT INTO ai_message_explanations
         (owner_user_id, message_id, provider_id, model, id, question, subtext, caution, created_at)
       VALUES ($1, $2, $3, $4, $5, '', '', '', $6)`,
      [...parameters, id, now()],
    );
  } catch (error) {
    if (isUniqueViolation(error)) return null;
    throw error;
  }
  return id;
}

/** Gives what is stored then: nothing of ours when the claim was lost meanwhile. */
async function complete(
  handle: DatabaseTransaction,
  key: ExplanationKey,
  claimId: string,
  { question, subtext, caution }: ExplanationLines,
): Promise<MessageExplanation | null> {
  await handle.query(
    `UPDATE ai_message_explanations SET question = $6, subtext = $7, caution = $8 WHERE ${ofKey} AND id = $5`,
    [...parametersOf(key), claimId, question, subtext, caution],
  );
  return read(handle, key);
}

/** Lets the next request ask the model at once. */
async function release(handle: DatabaseTransaction, key: ExplanationKey, claimId: string): Promise<void> {
  await handle.query(`DELETE FROM ai_message_explanations WHERE ${ofKey} AND id = $5 AND question = ''`, [
    ...parametersOf(key),
    claimId,
  ]);
}

/** The three messages before it, the three after it and the newest ten of its conversation, each oldest first. */
async function context(handle: DatabaseTransaction, owner: string, messageId: string) {
  requireOwner(owner);
  const select = async (condition: string, order: 'ASC' | 'DESC', count: number) => {
    const { rows } = await handle.query<ContextMessage>(
      `SELECT m.id, m.body, m.direction
       FROM messages target
       JOIN messages m ON m.conversation_id = target.conversation_id AND m.revoked_at IS NULL
       JOIN channel_accounts a ON a.id = m.account_id AND a.owner_user_id = $1
       WHERE target.id = $2 ${condition}
       ORDER BY m.occurred_at ${order}, m.id ${order} LIMIT ${count}`,
      [owner, messageId],
    );
    return order === 'DESC' ? rows.reverse() : rows;
  };
  const beside = (sign: '<' | '>') =>
    `AND (m.occurred_at ${sign} target.occurred_at OR (m.occurred_at = target.occurred_at AND m.id ${sign} target.id))`;
  return {
    before: await select(beside('<'), 'DESC', 3),
    after: await select(beside('>'), 'ASC', 3),
    recent: await select('', 'DESC', 10),
  };
}

export type MessageExplanationRepository = ReturnType<typeof messageExplanationRepository>;

/** What models made of messages. The row of one that is still being explained is the claim of the server that does it. */
export function messageExplanationRepository(database: Database) {
  return bindStores(database, { read, invalidate, claim, complete, release, context });
}
