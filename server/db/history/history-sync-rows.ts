import type { HistorySyncState } from '../../../shared/history/history-sync.ts';
import { upsert } from '../engine/conditional-writes.ts';
import type { DatabaseTransaction } from '../engine/database.ts';

export async function readHistorySync(
  handle: DatabaseTransaction,
  accountId: string,
): Promise<HistorySyncState | null> {
  const { rows } = await handle.query<{ state_json: string }>(
    'SELECT state_json FROM channel_history_sync WHERE account_id = $1',
    [accountId],
  );
  return rows[0] ? JSON.parse(rows[0].state_json) : null;
}

export async function saveHistorySync(
  handle: DatabaseTransaction,
  accountId: string,
  state: HistorySyncState,
): Promise<void> {
  const row = { account_id: accountId, state_json: JSON.stringify(state) };
  await upsert(handle, 'channel_history_sync', row, ['account_id'], ['state_json']);
}

/** How many messages the account has, and the time that they cover. */
export async function messageRange(handle: DatabaseTransaction, accountId: string) {
  const { rows } = await handle.query<{ total: unknown; first: string | null; last: string | null }>(
    `SELECT COUNT(*) AS total, MIN(occurred_at) AS first, MAX(occurred_at) AS last
     FROM messages WHERE account_id = $1`,
    [accountId],
  );
  const { total, first = null, last = null } = rows[0] ?? {};
  return { totalMessages: Number(total), firstMessageAt: first, lastMessageAt: last };
}
