import type { DatabaseTransaction } from '../../../engine/database.ts';
import { stableId } from '../stable-id.ts';
import { sopEntries } from './sops.ts';
import { termEntries } from './terms.ts';

/** What every owner sees from the start. */
export const sharedKnowledge = [...termEntries, ...sopEntries].map((data) => ({
  // The same in every installation: owners' copies point to it.
  id: stableId(`vorn-knowledge-v1:${data.kind}:${data.kind === 'term' ? data.term : data.stage}`, 'a'),
  data,
}));

export async function insertSharedKnowledge(transaction: DatabaseTransaction): Promise<void> {
  // On MySQL an interrupted version leaves its rows behind, and the next run has to get past them.
  const unlessPresent = transaction.kind === 'mysql' ? 'ON DUPLICATE KEY UPDATE id = id' : '';
  const time = new Date().toISOString();
  for (const { id, data } of sharedKnowledge) {
    await transaction.query(
      `INSERT INTO knowledge_entries (id, kind, data_json, active, favorite, created_at, updated_at)
       VALUES ($1, $2, $3, 1, 0, $4, $5) ${unlessPresent}`,
      [id, data.kind, JSON.stringify(data), time, time],
    );
  }
}
