import type { TrainingLibraryKind } from '../../../shared/training/training-library.ts';
import { columnsOf, upsert } from '../engine/conditional-writes.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import { parameterList, type SqlValue } from '../engine/parameter-values.ts';
import { dbTime, now, parseJsonArray, type Stored, toBoolean } from '../records.ts';

/** What automatic replies may say: answers, fixed wordings, policies and forbidden phrases. */
export const trainingLibrary = {
  listTrainingLibraryEntries,
  listResolvableTrainingLibraryEntries,
  getTrainingLibraryEntry,
  findTrainingLibraryByFingerprint,
  saveTrainingLibraryEntry,
  setTrainingLibraryStatus,
  assignTrainingLibraryEntryKb,
  deleteTrainingLibraryEntry,
  bumpTrainingLibraryHits,
};

export interface TrainingLibraryEntry {
  id: string;
  ownerUserId: string;
  /** Null for an entry that serves all accounts of the owner. */
  accountId: string | null;
  accountName: string | null;
  /** The knowledge base it belongs to; empty for an entry of the owner's own. */
  kbId: string;
  kind: TrainingLibraryKind;
  question: string;
  answer: string;
  tags: string[];
  languages: string[];
  /** Higher comes first. */
  priority: number;
  enabled: boolean;
  /** A candidate waits for a person's review. */
  status: 'active' | 'candidate' | 'archived';
  source: 'manual' | 'profile' | 'conversation';
  /** Whether a person wrote or confirmed it. */
  verified: boolean;
  /** How often it was handed to a reply, and how often such a reply was sent. */
  hitCount: number;
  adoptedCount: number;
  lastHitAt: string | null;
  lastAdoptedAt: string | null;
  /** Where it comes from. Shown to people, never to a model. */
  sourceTitle: string;
  sourceAnchor: string;
  sourceNote: string;
  createdAt: string;
  updatedAt: string;
}

export function trainingLibraryKind(value: unknown): TrainingLibraryEntry['kind'] {
  const kind = plainWord(value);
  return kind === 'snippet' || kind === 'policy' || kind === 'forbidden' ? kind : 'qa';
}

export function trainingLibrarySource(value: unknown): TrainingLibraryEntry['source'] {
  const source = plainWord(value);
  return source === 'profile' || source === 'conversation' ? source : 'manual';
}

export function trainingLibraryStatus(value: unknown): TrainingLibraryEntry['status'] {
  const status = plainWord(value);
  return status === 'candidate' || status === 'archived' ? status : 'active';
}

const plainWord = (value: unknown) =>
  String(value ?? '')
    .trim()
    .toLowerCase();

type EntryRow = Stored<
  TrainingLibraryEntry,
  'kind' | 'tags' | 'languages' | 'enabled' | 'status' | 'source' | 'verified'
>;

async function select(
  handle: DatabaseTransaction,
  condition: string,
  params: readonly SqlValue[],
): Promise<TrainingLibraryEntry[]> {
  const { rows } = await handle.query<EntryRow>(
    `SELECT e.id, e.owner_user_id AS "ownerUserId", e.account_id AS "accountId", a.name AS "accountName",
       e.kb_id AS "kbId", e.kind, e.question, e.answer, e.tags_json AS tags, e.languages_json AS languages,
       e.priority, e.enabled, e.status, e.source, e.verified, e.hit_count AS "hitCount",
       e.adopted_count AS "adoptedCount", e.last_hit_at AS "lastHitAt", e.last_adopted_at AS "lastAdoptedAt",
       e.source_title AS "sourceTitle", e.source_anchor AS "sourceAnchor", e.source_note AS "sourceNote",
       e.created_at AS "createdAt", e.updated_at AS "updatedAt"
     FROM training_library_entries e
     LEFT JOIN channel_accounts a ON a.id = e.account_id
     WHERE ${condition}
     ORDER BY e.priority DESC, e.updated_at DESC`,
    params,
  );
  return rows.map((row) => ({
    ...row,
    kind: trainingLibraryKind(row.kind),
    tags: parseJsonArray(row.tags),
    languages: parseJsonArray(row.languages),
    enabled: toBoolean(row.enabled),
    status: trainingLibraryStatus(row.status),
    source: trainingLibrarySource(row.source),
    verified: toBoolean(row.verified),
  }));
}

const servesAccount = '($2::text IS NULL OR e.account_id IS NULL OR e.account_id = $2)';

interface LibraryFilter {
  kinds?: readonly string[] | undefined;
  enabledOnly?: boolean | undefined;
  /** `active` when nothing is given; `all` for every status. */
  status?: string | undefined;
  accountId?: string | null | undefined;
}

function listTrainingLibraryEntries(
  handle: DatabaseTransaction,
  owner: string,
  filter: LibraryFilter = {},
): Promise<TrainingLibraryEntry[]> {
  const kinds = distinct(filter.kinds ?? []);
  return select(
    handle,
    `e.owner_user_id = $1 AND ${servesAccount} AND ($3::text = 'all' OR e.status = $3)
     ${filter.enabledOnly ? 'AND e.enabled = 1' : ''}
     ${kinds.length > 0 ? `AND e.kind IN (${parameterList(kinds, 4)})` : ''}`,
    [owner, filter.accountId || null, filter.status || 'active', ...kinds],
  );
}

interface LibraryScope {
  /** Whether the owner ever received a list of knowledge bases; before that, all own entries take part. */
  configured: boolean;
  enabledKbIds: readonly string[];
  accountId?: string | null | undefined;
}

/**
 * The entries that a reply of this owner may use: the ungrouped ones of the owner, and those in the enabled
 * knowledge bases, whoever wrote them. Own entries in other knowledge bases are left out and counted.
 */
async function listResolvableTrainingLibraryEntries(
  handle: DatabaseTransaction,
  owner: string,
  { configured, enabledKbIds, accountId }: LibraryScope,
): Promise<{ entries: TrainingLibraryEntry[]; skippedByScope: number }> {
  const listed = configured ? distinct(enabledKbIds) : [];
  const candidates = await select(
    handle,
    `(e.owner_user_id = $1 ${listed.length > 0 ? `OR e.kb_id IN (${parameterList(listed, 3)})` : ''})
     AND ${servesAccount} AND e.enabled = 1 AND e.status = 'active'`,
    [owner, accountId || null, ...listed],
  );
  // What belongs to no knowledge base can only be the owner's here.
  const entries = candidates.filter(({ kbId }) => !configured || kbId === '' || listed.includes(kbId));
  return { entries, skippedByScope: candidates.length - entries.length };
}

async function getTrainingLibraryEntry(
  handle: DatabaseTransaction,
  owner: string,
  id: string,
): Promise<TrainingLibraryEntry | null> {
  const condition = 'e.id = $1 AND e.owner_user_id = $2';
  const [entry] = await select(handle, condition, [id, owner]);
  return entry ?? null;
}

/** Also finds an entry that was dropped, so that the same content is not offered again. */
async function findTrainingLibraryByFingerprint(
  handle: DatabaseTransaction,
  owner: string,
  fingerprint: string,
): Promise<TrainingLibraryEntry | null> {
  const condition = 'e.owner_user_id = $1 AND e.fingerprint = $2';
  const [entry] = await select(handle, condition, [owner, fingerprint]);
  return entry ?? null;
}

type Origin = 'kbId' | 'sourceTitle' | 'sourceAnchor' | 'sourceNote';
type KeptByStore = 'accountName' | 'adoptedCount' | 'lastHitAt' | 'lastAdoptedAt' | 'createdAt' | 'updatedAt';

export type NewLibraryEntry = Omit<TrainingLibraryEntry, KeptByStore | Origin> &
  Partial<Pick<TrainingLibraryEntry, Origin>> & {
    /** The same content has the same one. */
    fingerprint: string;
  };

/** A known id gets new content, but stays with its owner. */
async function saveTrainingLibraryEntry(
  handle: DatabaseTransaction,
  entry: NewLibraryEntry,
): Promise<TrainingLibraryEntry> {
  const { id, ownerUserId } = entry;
  const time = dbTime(now());
  const content = {
    account_id: entry.accountId,
    kb_id: entry.kbId ?? '',
    kind: entry.kind,
    question: entry.question,
    answer: entry.answer,
    tags_json: JSON.stringify(entry.tags),
    languages_json: JSON.stringify(entry.languages),
    priority: entry.priority,
    enabled: entry.enabled ? 1 : 0,
    status: trainingLibraryStatus(entry.status),
    source: entry.source,
    verified: entry.verified,
    fingerprint: entry.fingerprint,
    source_title: entry.sourceTitle ?? '',
    source_anchor: entry.sourceAnchor ?? '',
    source_note: entry.sourceNote ?? '',
    updated_at: time,
  };
  // Who read the entry earlier than the last reply that used it takes no hit back.
  const row = { id, owner_user_id: ownerUserId, created_at: time, hit_count: entry.hitCount, ...content };
  await upsert(handle, 'training_library_entries', row, ['id'], columnsOf(content));
  const [stored] = await select(handle, 'e.id = $1', [id]);
  if (!stored) throw new Error('Training library entry was not persisted');
  return stored;
}

/** Reviews the owner's entries and counts those that it changed. Making an entry active confirms it. */
async function setTrainingLibraryStatus(
  handle: DatabaseTransaction,
  owner: string,
  ids: readonly string[],
  status: TrainingLibraryEntry['status'],
  enabled: boolean,
): Promise<number> {
  let changed = 0;
  for (const id of distinct(ids)) {
    const entry = await getTrainingLibraryEntry(handle, owner, id);
    if (!entry) continue;
    const verified = status === 'active' || entry.verified;
    if (entry.status === status && entry.enabled === enabled && entry.verified === verified) continue;
    await handle.query(
      `UPDATE training_library_entries SET status = $3, enabled = $4, verified = $5, updated_at = $6
       WHERE id = $1 AND owner_user_id = $2`,
      [id, owner, status, enabled ? 1 : 0, verified, dbTime(now())],
    );
    changed++;
  }
  return changed;
}

/** Gives an ungrouped entry its knowledge base. One that has a knowledge base keeps it. */
async function assignTrainingLibraryEntryKb(
  handle: DatabaseTransaction,
  owner: string,
  id: string,
  kbId: string,
): Promise<boolean> {
  if (!kbId) return false;
  const entry = await getTrainingLibraryEntry(handle, owner, id);
  if (!entry || entry.kbId) return false;
  await handle.query(
    `UPDATE training_library_entries SET kb_id = $3, updated_at = $4
     WHERE id = $1 AND owner_user_id = $2 AND kb_id = ''`,
    [id, owner, kbId, dbTime(now())],
  );
  return true;
}

/** False when the owner has no such entry. */
async function deleteTrainingLibraryEntry(
  handle: DatabaseTransaction,
  owner: string,
  id: string,
): Promise<boolean> {
  if (!(await getTrainingLibraryEntry(handle, owner, id))) return false;
  await handle.query('DELETE FROM training_library_entries WHERE id = $1 AND owner_user_id = $2', [
    id,
    owner,
  ]);
  return true;
}

/** Counts the use of entries, also of those that other owners share in a knowledge base. */
async function bumpTrainingLibraryHits(
  handle: DatabaseTransaction,
  ids: readonly string[],
  { adopted = false }: { adopted?: boolean } = {},
): Promise<void> {
  const used = distinct(ids);
  if (used.length === 0) return;
  await handle.query(
    `UPDATE training_library_entries SET hit_count = hit_count + 1, last_hit_at = $1
       ${adopted ? ', adopted_count = adopted_count + 1, last_adopted_at = $1' : ''}
     WHERE id IN (${parameterList(used, 2)})`,
    [dbTime(now()), ...used],
  );
}

const distinct = (values: readonly string[]) => [...new Set(values.filter(Boolean))];
