import { randomUUID } from 'node:crypto';
import {
  emptyKnowledgeReview,
  type KnowledgeEntry,
  type KnowledgeReview,
} from '../../../shared/knowledge/knowledge.ts';
import type { KnowledgeData } from '../../../shared/knowledge/knowledge-schema.ts';
import { insertRow } from '../engine/conditional-writes.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { retryTransaction } from '../engine/retry-transaction.ts';
import { now, requireOwner, toBoolean } from '../records.ts';
import { caseKnowledgeSeeds } from './case-seeds.ts';

interface EntryRow {
  id: string;
  owner_user_id: string | null;
  base_id: string | null;
  data_json: string;
  active: unknown;
  favorite: unknown;
  review_json: string | null;
  created_at: string;
  updated_at: string;
}

/**
 * Every write to an owner's knowledge runs in here, one after the other: what it reads is still true when it writes.
 * The body may run again; it writes no file and publishes nothing.
 */
export async function ownerTransaction<Result>(
  database: Database,
  owner: string,
  body: (transaction: DatabaseTransaction) => Promise<Result>,
): Promise<Result> {
  requireOwner(owner);
  // On MySQL the lock of a missing row would keep out all new owners, and two of them would end each other.
  if (!(await isSeeded(database, owner, ''))) await seed(database, owner);
  return retryTransaction(database, async (transaction) => {
    await isSeeded(transaction, owner, 'FOR UPDATE');
    return body(transaction);
  });
}

async function isSeeded(
  handle: DatabaseTransaction,
  owner: string,
  lock: 'FOR UPDATE' | '',
): Promise<boolean> {
  const { rows } = await handle.query(
    `SELECT owner_user_id FROM knowledge_owner_seeds WHERE owner_user_id = $1 ${lock}`,
    [owner],
  );
  return rows.length > 0;
}

/** Two first uses at once: the second fails on this row, and then finds it. */
function seed(database: Database, owner: string): Promise<void> {
  return retryTransaction(database, async (transaction) => {
    if (await isSeeded(transaction, owner, '')) return;
    await transaction.query(
      'INSERT INTO knowledge_owner_seeds (owner_user_id, version, created_at) VALUES ($1, 1, $2)',
      [owner, now()],
    );
    for (const data of caseKnowledgeSeeds) await insertEntry(transaction, owner, { data });
  });
}

/** `visibleEntries` for those who write nothing. */
export async function readEntries(database: Database, owner: string, id?: string): Promise<KnowledgeEntry[]> {
  requireOwner(owner);
  if (!(await isSeeded(database, owner, ''))) await seed(database, owner);
  return visibleEntries(database, owner, id);
}

/**
 * What the owner sees: the own entries, and the shared ones that none of them stands for. With an id only the entry
 * that has it, or the one that stands for it.
 */
export async function visibleEntries(
  handle: DatabaseTransaction,
  owner: string,
  id?: string,
): Promise<KnowledgeEntry[]> {
  const { rows } = await handle.query<EntryRow>(
    `SELECT * FROM knowledge_entries entry
     WHERE (owner_user_id = $1 OR (owner_user_id IS NULL AND NOT EXISTS (
       SELECT 1 FROM knowledge_entries own WHERE own.owner_user_id = $1 AND own.base_id = entry.id)))
       ${id === undefined ? '' : 'AND (id = $2 OR base_id = $2)'}`,
    id === undefined ? [owner] : [owner, id],
  );
  const { rows: counts } = await handle.query<{ entry_id: string; count: unknown }>(
    `SELECT entry_id, COUNT(*) AS "count" FROM knowledge_references WHERE owner_user_id = $1 GROUP BY entry_id`,
    [owner],
  );
  const references = new Map(counts.map(({ entry_id, count }) => [entry_id, Number(count)]));
  return rows.map((row) => {
    const entry = entryOf(row);
    // A draft may have named the shared entry before the owner changed it.
    const count = (references.get(row.id) ?? 0) + (references.get(row.base_id ?? '') ?? 0);
    return { ...entry, review: { ...entry.review, referenceCount: count } };
  });
}

/** The owner's own entries, the oldest first; with ids only those. */
export async function ownEntries(
  transaction: DatabaseTransaction,
  owner: string,
  ids?: readonly string[],
): Promise<KnowledgeEntry[]> {
  const { rows } = await transaction.query<EntryRow>(
    'SELECT * FROM knowledge_entries WHERE owner_user_id = $1 ORDER BY created_at, id',
    [owner],
  );
  return rows.filter(({ id }) => !ids || ids.includes(id)).map(entryOf);
}

function entryOf(row: EntryRow): KnowledgeEntry {
  return {
    id: row.id,
    baseId: row.base_id,
    shared: row.owner_user_id === null,
    active: toBoolean(row.active),
    favorite: toBoolean(row.favorite),
    data: JSON.parse(row.data_json),
    review: { ...emptyKnowledgeReview(), ...JSON.parse(row.review_json ?? '{}') },
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  };
}

interface NewEntry {
  id?: string;
  data: KnowledgeData;
  active?: boolean;
  favorite?: boolean;
  review?: KnowledgeReview;
  /** The shared entry that this one stands for from now on. */
  baseId?: string | undefined;
}

export async function insertEntry(
  transaction: DatabaseTransaction,
  owner: string,
  {
    id = randomUUID(),
    data,
    active = true,
    favorite = false,
    review = emptyKnowledgeReview(),
    baseId,
  }: NewEntry,
): Promise<KnowledgeEntry> {
  const time = now();
  const row = {
    id,
    owner_user_id: owner,
    base_id: baseId ?? null,
    data_json: JSON.stringify(data),
    active: Number(active),
    favorite: Number(favorite),
    review_json: JSON.stringify(review),
    created_at: time,
    updated_at: time,
  };
  await insertRow(transaction, 'knowledge_entries', { ...row, kind: data.kind });
  return entryOf(row);
}

/** Stores the entry as it is now. */
export async function writeEntry(
  transaction: DatabaseTransaction,
  owner: string,
  { id, data, active, favorite, review }: KnowledgeEntry,
): Promise<void> {
  await transaction.query(
    `UPDATE knowledge_entries
     SET data_json = $3, active = $4, favorite = $5, review_json = $6, updated_at = $7
     WHERE id = $1 AND owner_user_id = $2`,
    [id, owner, JSON.stringify(data), Number(active), Number(favorite), JSON.stringify(review), now()],
  );
}
