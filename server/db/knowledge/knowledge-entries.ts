/*
 * Reads and changes one owner's knowledge entries. Reads go through readEntries and are filtered,
 * sorted or ranked in memory. Writes first pass the private-content check and the schema, then run
 * in an ownerTransaction that looks the entry up again before touching it. The update and patch
 * calls meet in one change routine, which either rewrites an entry of the owner's own or inserts a
 * copy linked by baseId. The checking and inserting helpers are exported, so imports apply the
 * same rules as single entries.
 */
import { randomUUID } from 'node:crypto';
import { DomainError } from '../../../shared/domain-error.ts';
import {
  emptyKnowledgeReview,
  type KnowledgeEntry,
  knowledgeLabel,
  knowledgeSays,
} from '../../../shared/knowledge/knowledge.ts';
import {
  type KnowledgeInput,
  knowledgeInputSchema,
  newKnowledgeSchema,
} from '../../../shared/knowledge/knowledge-schema.ts';
import { privateKnowledgePath } from '../../../shared/knowledge/private-content.ts';
import { insertAllIfAbsent } from '../engine/conditional-writes.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { now } from '../records.ts';
import { requestedId } from '../requested-id.ts';
import { rankKnowledge } from './knowledge-search.ts';
import { insertEntry, ownerTransaction, readEntries, visibleEntries, writeEntry } from './owner-knowledge.ts';

/**
 * The owner's knowledge. Shared entries never change: the first change that an owner makes to one writes a copy, which
 * stands for it from then on and answers to its id too.
 */
export const knowledgeEntries = { list, get, create, update, patch, search, recordReferences };

const byLabel = new Intl.Collator('zh-CN');

interface Filter {
  kind?: KnowledgeEntry['data']['kind'] | undefined;
  query?: string | undefined;
  /** Without what is switched off or waits to be sorted. */
  activeOnly?: boolean | undefined;
}

/** Favourites first, then by label. */
async function list(database: Database, owner: string, filter: Filter = {}): Promise<KnowledgeEntry[]> {
  const { kind, query = '', activeOnly = false } = filter;
  // Trimmed and lowercased once here; a blank query leaves an empty text, which filters nothing
  // out.
  const text = query.trim().toLowerCase();
  const entries = (await readEntries(database, owner)).filter(
    (entry) =>
      (!kind || entry.data.kind === kind) &&
      (!activeOnly || (entry.active && entry.review.status !== 'pending')) &&
      (!text || knowledgeSays(entry, text)),
  );
  // Subtracting the flags puts true before false, for example 1 - 0 = 1 moves b ahead of a. Only
  // entries with equal flags reach the label comparison. The sort is in place, on the array that
  // filter has just made.
  return entries.sort(
    (a, b) =>
      Number(b.favorite) - Number(a.favorite) ||
      byLabel.compare(knowledgeLabel(a.data), knowledgeLabel(b.data)),
  );
}

async function get(database: Database, owner: string, id: string): Promise<KnowledgeEntry> {
  return found(await readEntries(database, owner, id));
}

/**
 * Takes the first of the entries looked up by id. An empty result becomes a 404, so callers never
 * handle undefined.
 */
function found([entry]: KnowledgeEntry[]): KnowledgeEntry {
  if (!entry) throw new DomainError('KNOWLEDGE_NOT_FOUND', 404, '知识条目不存在或无权查看');
  return entry;
}

/** The same request again gives the entry as it stands. */
async function create(database: Database, owner: string, given: unknown): Promise<KnowledgeEntry> {
  refusePrivate(given);
  const { requestId, ...input } = newKnowledgeSchema.parse(given);
  // The id is derived from the owner, the request id and the input, so a repeated request arrives
  // at the same id and the lookup below finds what the first one made. A random id here would
  // insert a second entry.
  const id = requestedId(owner, requestId, input);
  return ownerTransaction(database, owner, async (transaction) => {
    const [made] = await visibleEntries(transaction, owner, id);
    return made ?? insertInput(transaction, owner, input, { id });
  });
}

async function update(
  database: Database,
  owner: string,
  id: string,
  given: unknown,
): Promise<KnowledgeEntry> {
  // Checked before the transaction opens, so a refused input costs no database work.
  const input = checkedInput(given);
  return change(database, owner, id, () => input);
}

/** What isn't given stays as it is. */
async function patch(
  database: Database,
  owner: string,
  id: string,
  given: { active?: boolean | undefined; favorite?: boolean | undefined },
): Promise<KnowledgeEntry> {
  // The input is built inside the transaction from the entry as it stands there. The ?? operator
  // keeps a given false, so active: false does switch the entry off. No tags or review status are
  // passed on, which leaves the review to reviewOf.
  return change(database, owner, id, ({ data, active, favorite }) =>
    checkedInput({ data, active: given.active ?? active, favorite: given.favorite ?? favorite }),
  );
}

async function change(
  database: Database,
  owner: string,
  id: string,
  inputFor: (entry: KnowledgeEntry) => KnowledgeInput,
): Promise<KnowledgeEntry> {
  return ownerTransaction(database, owner, async (transaction) => {
    const entry = found(await visibleEntries(transaction, owner, id));
    const input = inputFor(entry);
    // The kind is compared before either write, so neither an own entry nor a new copy can differ
    // in kind from what it replaces.
    if (input.data.kind !== entry.data.kind) {
      throw new DomainError('KNOWLEDGE_KIND', 422, '不能改变条目类型，请新增对应类型');
    }
    // A copy gets no id from here, only the baseId, and starts with an empty review plus the tags
    // and status of the input. An entry of the owner's own keeps its id and the rest of its
    // review.
    if (entry.shared) await insertInput(transaction, owner, input, { baseId: entry.id });
    else await writeEntry(transaction, owner, { ...entry, ...input, review: reviewOf(input, entry.review) });
    // Read again under the id that was asked for: after a copy was made, the shared id leads to
    // that copy.
    return found(await visibleEntries(transaction, owner, id));
  });
}

export function checkedInput(given: unknown): KnowledgeInput {
  refusePrivate(given);
  return knowledgeInputSchema.parse(given);
}

/** Internal costs are refused in every field, also in those that no entry has. */
function refusePrivate(given: unknown): void {
  // The raw value is inspected, ahead of the schema, so a row that breaks both rules is reported
  // as private, with the path to the offending field.
  const path = privateKnowledgePath(given);
  if (path) {
    throw new DomainError(
      'KNOWLEDGE_PRIVATE',
      422,
      `${path} 含内部财务字段或具体财务数值；可保留不含内部数值的通用术语定义`,
    );
  }
}

export function insertInput(
  transaction: DatabaseTransaction,
  owner: string,
  input: KnowledgeInput,
  ids: { id?: string; baseId?: string } = {},
): Promise<KnowledgeEntry> {
  return insertEntry(transaction, owner, { ...input, ...ids, review: reviewOf(input) });
}

/**
 * Only a status or tags that are given replace the old ones; an empty tag list counts as given and
 * clears them. Counts and sources come from the review passed in.
 */
function reviewOf({ reviewStatus, tags }: KnowledgeInput, review = emptyKnowledgeReview()) {
  return { ...review, status: reviewStatus ?? review.status, tags: tags ?? review.tags };
}

/** At most five entries, the best first, and nothing that a model may not read. */
async function search(
  database: Database,
  owner: string,
  query: string,
  limit?: number,
): Promise<KnowledgeEntry[]> {
  // A blank query ends here, before the entries are read.
  if (!query.trim()) return [];
  return rankKnowledge(await readEntries(database, owner), query, limit);
}

/** Counts each entry once for the draft that cites it. Whatever can't be cited is passed over. */
async function recordReferences(
  database: Database,
  owner: string,
  runId: string,
  ids: readonly string[],
): Promise<void> {
  const entries = await list(database, owner, { activeOnly: true });
  // A draft may cite the shared id although the owner has a copy by now, so baseId is matched too.
  // The reference is then stored under the id of the copy. Filtering entries rather than ids makes
  // an id that is given twice count once.
  const cited = entries.filter(({ id, baseId }) => ids.includes(id) || (baseId && ids.includes(baseId)));
  if (cited.length === 0) return;
  const row = { owner_user_id: owner, run_id: runId, created_at: now() };
  // The row id is random and can't reveal a repeat; owner, entry and run together do, so recording
  // the same run again adds nothing.
  await insertAllIfAbsent(
    database,
    'knowledge_references',
    cited.map(({ id }) => ({ id: randomUUID(), entry_id: id, ...row })),
    ['owner_user_id', 'entry_id', 'run_id'],
  );
}
