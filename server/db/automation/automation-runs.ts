// Only stored so far: no feature calls this file yet.

import { randomUUID } from 'node:crypto';
import { updateRow } from '../engine/conditional-writes.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import type { SqlValue } from '../engine/parameter-values.ts';
import { dbTime, now } from '../records.ts';
import { triggerColumn } from './trigger-column.ts';

/** The sweeps over an owner's chats, with their progress. */
export const automationRuns = {
  createAutomationRun,
  getAutomationRun,
  listAutomationRuns,
  updateAutomationRunProgress,
};

interface AutomationRun {
  id: string;
  ownerUserId: string;
  trigger: 'scheduled' | 'manual';
  status: 'running' | 'success' | 'failed';
  /**
   * Set once at the start; `processedConversations` is measured against it.
   */
  totalConversations: number;
  processedConversations: number;
  analysisUpdated: number;
  todosCreated: number;
  notificationsSent: number;
  skipped: number;
  currentConversation: string | null;
  error: string | null;
  startedAt: string;
  finishedAt: string | null;
  updatedAt: string;
}

/**
 * The condition becomes part of the SQL text, so callers pass fixed text here and hand over values
 * through `params`, numbered from $1.
 */
async function select(
  handle: DatabaseTransaction,
  conditionAndOrder: string,
  params: readonly SqlValue[],
): Promise<AutomationRun[]> {
  // The name of the trigger column depends on the handle and is asked for on each query. The alias
  // gives the field one name in the result whatever the column is called.
  const { rows } = await handle.query<AutomationRun>(
    `SELECT id, owner_user_id AS "ownerUserId", ${triggerColumn(handle)} AS "trigger", status,
       total_conversations AS "totalConversations", processed_conversations AS "processedConversations",
       analysis_updated AS "analysisUpdated", todos_created AS "todosCreated",
       notifications_sent AS "notificationsSent", skipped, current_conversation AS "currentConversation",
       error, started_at AS "startedAt", finished_at AS "finishedAt", updated_at AS "updatedAt"
     FROM automation_runs WHERE ${conditionAndOrder}`,
    params,
  );
  return rows;
}

async function createAutomationRun(
  handle: DatabaseTransaction,
  run: Pick<AutomationRun, 'ownerUserId' | 'trigger' | 'totalConversations'>,
): Promise<AutomationRun> {
  const id = `automation_run_${randomUUID()}`;
  // The counters are left out and take the column defaults. $5 is used twice, so a new run has the
  // same start and change time.
  await handle.query(
    `INSERT INTO automation_runs (id, owner_user_id, ${triggerColumn(handle)}, status, total_conversations,
       started_at, updated_at)
     VALUES ($1, $2, $3, 'running', $4, $5, $5)`,
    [id, run.ownerUserId, run.trigger, run.totalConversations, dbTime(now())],
  );
  // Reads the row back rather than building the result from `run`, because the defaults of the
  // columns left out are known only to the database.
  const [stored] = await select(handle, 'id = $1', [id]);
  if (!stored) throw new Error('Automation run was not persisted');
  return stored;
}

async function getAutomationRun(
  handle: DatabaseTransaction,
  owner: string,
  id: string,
): Promise<AutomationRun | null> {
  // Another owner's run gives null, just as a missing one does, so the caller cannot tell the two
  // apart.
  const [run] = await select(handle, 'id = $1 AND owner_user_id = $2', [id, owner]);
  return run ?? null;
}

/** The latest first, at most 50. */
function listAutomationRuns(
  handle: DatabaseTransaction,
  owner: string,
  limit = 12,
): Promise<AutomationRun[]> {
  // A limit of 0 becomes 1, and 200 becomes 50.
  return select(handle, 'owner_user_id = $1 ORDER BY started_at DESC LIMIT $2', [
    owner,
    Math.min(Math.max(limit, 1), 50),
  ]);
}

/** Null when there is no such run. Who started it, when and for how many chats never changes. */
async function updateAutomationRunProgress(
  handle: DatabaseTransaction,
  id: string,
  progress: Partial<AutomationRun>,
): Promise<AutomationRun | null> {
  // Fields that are not given arrive as undefined and leave their columns alone. Counters are
  // totals, not increments: reporting 3 and then 5 processed chats stores 5. For `finishedAt`,
  // `&&` converts only a real time and passes null or undefined on as it is, so null clears the
  // column while undefined keeps it.
  await updateRow(handle, 'automation_runs', id, {
    status: progress.status,
    processed_conversations: progress.processedConversations,
    analysis_updated: progress.analysisUpdated,
    todos_created: progress.todosCreated,
    notifications_sent: progress.notificationsSent,
    skipped: progress.skipped,
    current_conversation: progress.currentConversation,
    error: progress.error,
    finished_at: progress.finishedAt && dbTime(progress.finishedAt),
    updated_at: dbTime(now()),
  });
  // `updateRow` is not asked whether it found the run; this read settles it and returns the merged
  // state, including fields that this call did not give.
  const [run] = await select(handle, 'id = $1', [id]);
  return run ?? null;
}
