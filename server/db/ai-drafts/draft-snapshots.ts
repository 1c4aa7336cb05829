import {
  AI_DRAFT_STALE_MS,
  type AiDraftSnapshot,
  type AiDraftStats,
} from '../../../shared/ai-drafts/draft.ts';
import { roundScaled } from '../../../shared/rounding.ts';
import { chatTime } from '../chat-time.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { toBoolean } from '../records.ts';
import { polledFingerprint } from './ai-draft-fingerprint.ts';
import { type DraftMessage, recent } from './draft-messages.ts';
import { draftRuns, STALE_CONTEXT } from './draft-runs.ts';

/** What the user sees of a conversation's drafts. */
export const draftSnapshots = { state, stats };

const REMINDER_MS = 2 * 3_600_000;
const STATISTICS_MS = 7 * 86_400_000;

interface SnapshotRow {
  bilingual: unknown;
  result_json: string | null;
  run_id: string | null;
  status: AiDraftSnapshot['status'] | null;
  created_at: string | null;
  error_message: string | null;
  context_hash: string | null;
}

type RunState = Pick<AiDraftSnapshot, 'status' | 'error'>;

/** Retires a run whose conversation has moved on, or whose process has stopped, on the way. */
async function state(
  database: Database,
  owner: string,
  conversationId: string,
): Promise<Omit<AiDraftSnapshot, 'matchedProductIds' | 'preference'> & { isBilingual: boolean }> {
  // In one statement: a run that completes meanwhile must not show the result of the one before.
  const { rows } = await database.query<SnapshotRow>(
    `SELECT s.bilingual, s.result_json, r.id AS run_id, r.status, r.created_at, r.error_message,
       r.context_hash
     FROM conversation_ai_state s
     LEFT JOIN conversation_ai_generations r ON r.id = COALESCE(s.active_run_id, s.latest_run_id)
       AND r.owner_user_id = s.owner_user_id
     WHERE s.owner_user_id = $1 AND s.conversation_id = $2`,
    [owner, conversationId],
  );
  const [row] = rows;
  const newest = await recent(database, owner, conversationId);
  const run = row ? await settledRun(database, owner, conversationId, row) : idle;
  return {
    isBilingual: toBoolean(row?.bilingual),
    runId: row?.run_id ?? null,
    ...run,
    result: run.status === 'completed' && row?.result_json ? JSON.parse(row.result_json) : null,
    generatedAt: row?.created_at ?? null,
    reminder: isWaiting(newest),
  };
}

const idle: RunState = { status: 'idle', error: null };

async function settledRun(
  database: Database,
  owner: string,
  conversationId: string,
  { run_id: runId, status, error_message: error, context_hash: context, created_at: createdAt }: SnapshotRow,
): Promise<RunState> {
  if (!runId || !status) return idle;
  const retire = async (retired: 'failed' | 'cancelled', reason: string): Promise<RunState> => {
    if (status === 'running') {
      await draftRuns.finish(database, owner, conversationId, runId, retired, reason);
    }
    return { status: retired, error: reason };
  };
  const isOpen = status === 'running' || status === 'completed';
  if (isOpen && context !== (await polledFingerprint(database, owner, conversationId))) {
    return retire('cancelled', STALE_CONTEXT);
  }
  if (status === 'running' && Date.now() - Date.parse(createdAt ?? '') > AI_DRAFT_STALE_MS) {
    return retire('failed', '上次生成未完成，请重试');
  }
  return { status, error };
}

function isWaiting(newest: readonly DraftMessage[]): boolean {
  const lastTwo = newest.slice(-2);
  const since = chatTime() - Date.parse(lastTwo[1]?.occurred_at ?? '');
  return lastTwo.every(({ direction }) => direction === 'inbound') && since > REMINDER_MS;
}

/** A run counts as adopted once, however many messages came from it. */
async function stats(handle: DatabaseTransaction, owner: string): Promise<AiDraftStats> {
  const { rows } = await handle.query(
    `SELECT COUNT(*) AS runs, SUM(r.elapsed_ms) AS elapsed_ms,
       SUM(CASE WHEN EXISTS (
         SELECT 1 FROM messages m JOIN channel_accounts a ON a.id = m.account_id
         WHERE m.ai_draft_run_id = r.id AND m.draft_source = 'ai' AND m.direction = 'outbound'
           AND m.status IN ('accepted', 'sent', 'delivered', 'read') AND a.owner_user_id = r.owner_user_id
       ) THEN 1 ELSE 0 END) AS adopted
     FROM conversation_ai_generations r
     WHERE r.owner_user_id = $1 AND r.status = 'completed' AND r.created_at >= $2`,
    [owner, new Date(Date.now() - STATISTICS_MS).toISOString()],
  );
  const [generated, elapsedMs, adopted] = ['runs', 'elapsed_ms', 'adopted'].map((name) =>
    Number(rows[0]?.[name] ?? 0),
  ) as [number, number, number];
  const perRun = (value: number) => (generated === 0 ? 0 : roundScaled(value / generated, 1));
  return {
    generated,
    adopted,
    adoptionRate: perRun(adopted * 100),
    averageSeconds: perRun(elapsedMs / 1000),
  };
}
