import type { Database } from '../../server/db/engine/database.ts';
import { contradiction, type MessageEvidence, readMessages } from './histories/requirement-evidence.ts';
import {
  checkRequirementHistory,
  type RequirementRecord,
  type RequirementRevision,
  requirementConflict,
  requirementHistories,
} from './histories/requirement-history.ts';
import { type OnStep, open } from './open-copy.ts';

/** Reads everything that the database of a copied data root holds, so that damage shows before the copy is trusted. */
export async function validate(root: string, onStep?: OnStep): Promise<{ conversations: number }> {
  const database = await open(root, onStep);
  try {
    await readEveryTable(database);
    await validateRequirementHistory(database);
    return { conversations: await countRows(database, 'conversations') };
  } finally {
    await database.close();
  }
}

/** Fails on the first requirement whose history does not agree with itself or with the stored messages. */
export async function validateRequirementHistory(database: Database): Promise<void> {
  const { rows: records } = await database.query<RequirementRecord>('SELECT * FROM customer_requirements');
  const { rows: revisions } = await database.query<RequirementRevision>(
    'SELECT * FROM customer_requirement_revisions',
  );
  const evidence = new Map<RequirementRecord, MessageEvidence[]>();
  for (const [record, history] of requirementHistories(records, revisions)) {
    evidence.set(record, checkRequirementHistory(record, history, { mayBeMerged: true }));
  }
  const messages = await readMessages(database, [...evidence.values()].flat());
  for (const [record, proposals] of evidence) {
    for (const proposal of proposals) {
      const detail = contradiction(proposal, record, messages);
      if (detail) throw requirementConflict(record.id, detail);
    }
  }
}

async function readEveryTable(database: Database): Promise<void> {
  // An index can answer a count without a look at the table.
  await database.exec(
    'SET enable_indexscan = off; SET enable_indexonlyscan = off; SET enable_bitmapscan = off',
  );
  const { rows } = await database.query<{ name: string }>(
    `SELECT tablename AS name FROM pg_catalog.pg_tables WHERE schemaname = 'public'`,
  );
  for (const { name } of rows) await countRows(database, name);
  await database.exec('RESET enable_indexscan; RESET enable_indexonlyscan; RESET enable_bitmapscan');
}

async function countRows(database: Database, table: string): Promise<number> {
  if (!/^[a-z_][a-z0-9_]*$/.test(table)) throw new Error('非法数据库标识');
  const { rows } = await database.query<{ count: string }>(`SELECT COUNT(*) AS count FROM "${table}"`);
  return Number(rows[0]?.count);
}
