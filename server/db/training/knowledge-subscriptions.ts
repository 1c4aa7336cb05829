import { upsert } from '../engine/conditional-writes.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { retryTransaction } from '../engine/retry-transaction.ts';
import { dbTime, now } from '../records.ts';

/**
 * The knowledge bases that are switched on for each owner. An owner without a row never received a list; a
 * single row with an empty id stands for a list in which nothing is switched on.
 */
export const knowledgeSubscriptions = { listTrainingKbSubscriptionRows, replaceTrainingKbSubscriptions };

async function listTrainingKbSubscriptionRows(handle: DatabaseTransaction, owner: string): Promise<string[]> {
  const { rows } = await handle.query<{ kb_id: string }>(
    'SELECT kb_id FROM training_kb_subscriptions WHERE owner_user_id = $1 ORDER BY kb_id',
    [owner],
  );
  return rows.map((row) => row.kb_id);
}

/** Takes the owner's whole list, and answers with what it holds. */
async function replaceTrainingKbSubscriptions(
  database: Database,
  owner: string,
  kbIds: readonly (string | null | undefined)[],
): Promise<string[]> {
  const ids = [...new Set(kbIds.map((id) => (id ?? '').trim()).filter(Boolean))];
  await retryTransaction(database, async (transaction) => {
    const row = (kbId: string) => ({ owner_user_id: owner, kb_id: kbId, synced_at: dbTime(now()) });
    const store = (kbId: string) =>
      upsert(transaction, 'training_kb_subscriptions', row(kbId), ['owner_user_id', 'kb_id'], ['synced_at']);
    // Written first by everybody, the empty id makes a second list wait for this one, so that they never mix.
    await store('');
    await transaction.query('DELETE FROM training_kb_subscriptions WHERE owner_user_id = $1', [owner]);
    for (const id of ids.length > 0 ? ids : ['']) await store(id);
  });
  return ids;
}
