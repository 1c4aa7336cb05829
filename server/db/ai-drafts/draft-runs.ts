import { randomUUID } from 'node:crypto';
import {
  AI_DRAFT_STALE_MS,
  type DraftPreference,
  type DraftResult,
} from '../../../shared/ai-drafts/draft.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import { lockConversation } from '../conversations/conversation-lists.ts';
import { insertIfAbsent, insertRow } from '../engine/conditional-writes.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { retryTransaction } from '../engine/retry-transaction.ts';
import { now } from '../records.ts';
import { conversationFingerprint, polledFingerprint } from './ai-draft-fingerprint.ts';

/**
 * The runs that write drafts: at most one at a time in a conversation. Everybody locks the conversation, then its state,
 * then the run, so that nobody waits for each other.
 */
export const draftRuns = {
  preference,
  claim,
  active,
  finish,
  complete,
  cancel,
  inserted,
  validRun,
  attach,
};

const AUTOMATIC_PAUSE_MS = 600_000;
export const STALE_CONTEXT = '消息或语言偏好已变化，请重新生成';

interface StateRow {
  active_run_id: string | null;
  last_attempt_at: string | null;
  updated_at: string;
}

interface RunRow {
  status: string;
  context_hash: string | null;
  inserted_at: string | null;
}

/** Without a language, that of the customer is followed on, or the one chosen earlier stays. */
async function preference(
  database: Database,
  owner: string,
  conversationId: string,
  { language, bilingual }: Partial<DraftPreference>,
): Promise<void> {
  await retryTransaction(database, async (transaction) => {
    await ensureState(transaction, owner, conversationId);
    await transaction.query(
      `UPDATE conversation_ai_state SET language = COALESCE($3, language), bilingual = $4
       WHERE owner_user_id = $1 AND conversation_id = $2`,
      [owner, conversationId, language, Number(bilingual)],
    );
  });
}

/** The new run's id. Null for an automatic one that comes too soon after the last. */
function claim(
  database: Database,
  owner: string,
  conversationId: string,
  trigger: 'manual' | 'automatic',
): Promise<string | null> {
  return retryTransaction(database, async (transaction) => {
    const state = await ensureState(transaction, owner, conversationId);
    const time = now();
    const elapsed = (since: string) => Date.parse(time) - Date.parse(since);
    const { active_run_id: previous, last_attempt_at: lastAttempt } = state;
    if (previous && elapsed(state.updated_at) < AI_DRAFT_STALE_MS) {
      throw new DomainError('AI_DRAFT_BUSY', 409, '正在生成草稿，请稍候或取消');
    }
    if (trigger === 'automatic' && lastAttempt && elapsed(lastAttempt) < AUTOMATIC_PAUSE_MS) return null;
    if (previous) await settle(transaction, owner, previous, 'failed', '上次生成中断，请重试');

    const id = randomUUID();
    await insertRow(transaction, 'conversation_ai_generations', {
      id,
      owner_user_id: owner,
      conversation_id: conversationId,
      trigger_type: trigger,
      status: 'running',
      created_at: time,
      context_hash: await conversationFingerprint(transaction, owner, conversationId),
    });
    await transaction.query(
      `UPDATE conversation_ai_state SET active_run_id = $3, last_attempt_at = $4, updated_at = $4
       WHERE owner_user_id = $1 AND conversation_id = $2`,
      [owner, conversationId, id, time],
    );
    return id;
  });
}

/** The state's row, locked after its conversation. */
async function ensureState(
  transaction: DatabaseTransaction,
  owner: string,
  conversationId: string,
): Promise<StateRow> {
  if (!(await lockConversation(transaction, owner, conversationId))) {
    throw new DomainError('CONVERSATION_NOT_FOUND', 404, '会话已删除或无权访问');
  }
  const key = { owner_user_id: owner, conversation_id: conversationId };
  await insertIfAbsent(transaction, 'conversation_ai_state', { ...key, updated_at: now() }, [
    'owner_user_id',
    'conversation_id',
  ]);
  const state = await lockState(transaction, owner, conversationId);
  if (!state) throw new Error('The state of the drafts was not stored');
  return state;
}

async function lockState(
  transaction: DatabaseTransaction,
  owner: string,
  conversationId: string,
): Promise<StateRow | undefined> {
  const { rows } = await transaction.query<StateRow>(
    `SELECT active_run_id, last_attempt_at, updated_at FROM conversation_ai_state
     WHERE owner_user_id = $1 AND conversation_id = $2 FOR UPDATE`,
    [owner, conversationId],
  );
  return rows[0];
}

/** Whether the run still works on what the conversation is now. */
async function active(
  database: Database,
  owner: string,
  conversationId: string,
  runId: string,
): Promise<boolean> {
  const run = await selectRun(database, owner, conversationId, runId);
  return (
    run?.status === 'running' &&
    run.context_hash === (await polledFingerprint(database, owner, conversationId))
  );
}

/** Settles a run that is still running; the first who does so wins. */
async function finish(
  database: Database,
  owner: string,
  conversationId: string,
  runId: string,
  status: 'failed' | 'cancelled',
  error: string | null = null,
): Promise<void> {
  await retryTransaction(database, async (transaction) => {
    await lockState(transaction, owner, conversationId);
    await settle(transaction, owner, runId, status, error);
    await release(transaction, owner, conversationId, runId);
  });
}

async function settle(
  transaction: DatabaseTransaction,
  owner: string,
  runId: string,
  status: string,
  error: string | null,
): Promise<void> {
  await transaction.query(
    `UPDATE conversation_ai_generations SET status = $3, error_message = $4, completed_at = $5
     WHERE id = $1 AND owner_user_id = $2 AND status = 'running'`,
    [runId, owner, status, error, now()],
  );
}

async function release(
  transaction: DatabaseTransaction,
  owner: string,
  conversationId: string,
  runId: string,
): Promise<void> {
  await transaction.query(
    `UPDATE conversation_ai_state SET latest_run_id = active_run_id, active_run_id = NULL
     WHERE owner_user_id = $1 AND conversation_id = $2 AND active_run_id = $3`,
    [owner, conversationId, runId],
  );
}

async function complete(
  database: Database,
  owner: string,
  conversationId: string,
  runId: string,
  done: { result: DraftResult; elapsedMs: number; tokens: { prompt: number; completion: number } },
): Promise<void> {
  const { result, elapsedMs, tokens } = done;
  await retryTransaction(database, async (transaction) => {
    await lockState(transaction, owner, conversationId);
    const run = await selectRun(transaction, owner, conversationId, runId, 'FOR UPDATE');
    if (run?.status !== 'running') throw new DomainError('AI_DRAFT_CANCELLED', 409, '已取消生成');
    await refuseStale(transaction, owner, conversationId, run);
    await transaction.query(
      `UPDATE conversation_ai_generations SET status = 'completed', completed_at = $3, elapsed_ms = $4,
         prompt_tokens = $5, completion_tokens = $6
       WHERE id = $1 AND owner_user_id = $2`,
      [runId, owner, now(), Math.round(elapsedMs), tokens.prompt, tokens.completion],
    );
    await transaction.query(
      `UPDATE conversation_ai_state SET result_json = $4
       WHERE owner_user_id = $1 AND conversation_id = $2 AND active_run_id = $3`,
      [owner, conversationId, runId, JSON.stringify(result)],
    );
    await release(transaction, owner, conversationId, runId);
  });
}

async function cancel(database: Database, owner: string, conversationId: string): Promise<void> {
  const { rows } = await database.query<{ active_run_id: string | null }>(
    'SELECT active_run_id FROM conversation_ai_state WHERE owner_user_id = $1 AND conversation_id = $2',
    [owner, conversationId],
  );
  const runId = rows[0]?.active_run_id;
  if (runId) await finish(database, owner, conversationId, runId, 'cancelled');
}

async function selectRun(
  handle: DatabaseTransaction,
  owner: string,
  conversationId: string,
  runId: string,
  lock: 'FOR UPDATE' | '' = '',
): Promise<RunRow | undefined> {
  const { rows } = await handle.query<RunRow>(
    `SELECT status, context_hash, inserted_at FROM conversation_ai_generations
     WHERE id = $1 AND owner_user_id = $2 AND conversation_id = $3 ${lock}`,
    [runId, owner, conversationId],
  );
  return rows[0];
}

async function refuseStale(
  handle: DatabaseTransaction,
  owner: string,
  conversationId: string,
  run: RunRow,
): Promise<void> {
  if (run.context_hash === (await conversationFingerprint(handle, owner, conversationId))) return;
  throw new DomainError('AI_DRAFT_STALE', 409, STALE_CONTEXT);
}

/**
 * Refuses a run that no text can come from. What has been put into the composer stays good while it is edited and sent;
 * until then the run has to fit the conversation as it is.
 */
async function validRun(
  handle: DatabaseTransaction,
  owner: string,
  conversationId: string,
  runId: string,
  { isInserted = true } = {},
): Promise<void> {
  const run = await selectRun(handle, owner, conversationId, runId);
  if (run?.status !== 'completed' || (isInserted && !run.inserted_at)) {
    throw new DomainError('AI_DRAFT_SOURCE_INVALID', 409, '草稿来源无效，请重新填入草稿');
  }
  if (!isInserted) await refuseStale(handle, owner, conversationId, run);
}

/** Notes that the user has put text of the run into the composer. */
async function inserted(
  database: Database,
  owner: string,
  conversationId: string,
  runId: string,
): Promise<void> {
  await retryTransaction(database, async (transaction) => {
    await validRun(transaction, owner, conversationId, runId, { isInserted: false });
    await transaction.query(
      'UPDATE conversation_ai_generations SET inserted_at = $3 WHERE id = $1 AND owner_user_id = $2',
      [runId, owner, now()],
    );
  });
}

/** Notes on a message that has left that it came from the run. */
async function attach(
  database: Database,
  owner: string,
  conversationId: string,
  runId: string,
  messageId: string,
): Promise<void> {
  await retryTransaction(database, async (transaction) => {
    await validRun(transaction, owner, conversationId, runId);
    await transaction.query(
      `UPDATE messages SET draft_source = 'ai', ai_draft_run_id = $4
       WHERE id = $3 AND conversation_id = $2 AND direction = 'outbound'
         AND account_id IN (SELECT id FROM channel_accounts WHERE owner_user_id = $1)`,
      [owner, conversationId, messageId, runId],
    );
  });
}
