import { knowledgeDataSchema } from '../../../shared/knowledge/knowledge.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import { now } from '../records.ts';
import { knowledgeSeedId, sharedKnowledgeSeeds } from './seeds/index.ts';

/**
 * Writes the entries that all owners share. It runs inside schema version 31 and names only columns of that version.
 */
export async function seedSharedKnowledge(transaction: DatabaseTransaction): Promise<void> {
  // On MySQL an interrupted version leaves its rows behind, and the next run has to get past them.
  const unlessPresent = transaction.kind === 'mysql' ? 'ON DUPLICATE KEY UPDATE id = id' : '';
  const time = now();
  for (const seed of sharedKnowledgeSeeds) {
    const data = knowledgeDataSchema.parse(seed);
    await transaction.query(
      `INSERT INTO knowledge_entries (id, kind, data_json, active, favorite, created_at, updated_at)
       VALUES ($1, $2, $3, 1, 0, $4, $5) ${unlessPresent}`,
      [knowledgeSeedId(data), data.kind, JSON.stringify(data), time, time],
    );
  }
}
