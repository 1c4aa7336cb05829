import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Database } from '../../server/db/engine/database.ts';
import type { QuotationDraft } from '../../shared/quotation/quotation-draft.ts';
import { nothingIfMissing } from '../../tools/data-safety/work-folders.ts';
import { writeFileAtomically } from '../../tools/files/atomic-file.ts';
import { isImported, type MovedIds } from './merge-rows.ts';

// What belongs to a conversation and stands in files beside the database. All other files stay as they are here.

interface MergedConversations {
  source: Database;
  ids: MovedIds;
  /** Those that only the source had, by their ids there. */
  imported: ReadonlySet<unknown>;
}

/** Adds what the two files of a copied data root know of the imported conversations. What the target has stays. */
export async function mergeRecords(
  sourceRoot: string,
  targetRoot: string,
  merged: MergedConversations,
): Promise<void> {
  if (merged.imported.size === 0) return;
  const places = (name: string) => [sourceRoot, targetRoot].map((root) => join(root, '.data/config', name));
  await mergeTaskRecords(places('crm-workflow.json'), merged);
  await mergeQuotationDrafts(places('quotation-drafts.json'), merged);
}

/** By owner and the id of a conversation, or of something that is to do there. */
async function mergeTaskRecords(
  [from = '', to = '']: string[],
  { source, ids, imported }: MergedConversations,
): Promise<void> {
  const { rows: tasks } = await source.query<{ id: string }>(
    `SELECT id FROM workbench_client_tasks WHERE conversation_id ${isImported}
     UNION ALL SELECT id FROM conversation_followups WHERE conversation_id ${isImported}`,
  );
  const known = new Set(tasks.map(({ id }) => id));
  const added: Record<string, unknown> = {};
  for (const [key, record] of Object.entries((await readJson(from)) ?? {})) {
    const place = key.lastIndexOf(':') + 1;
    const id = key.slice(place);
    const newId = imported.has(id) ? (ids.conversation_id.get(id) ?? id) : id;
    if (imported.has(id) || known.has(id)) added[key.slice(0, place) + newId] = record;
  }
  if (Object.keys(added).length === 0) return;
  await writeFileAtomically(to, JSON.stringify({ ...added, ...(await readJson(to)) }));
}

interface DraftsFile {
  version: 1;
  owners: Record<string, QuotationDraft[]>;
}

async function mergeQuotationDrafts(
  [from = '', to = '']: string[],
  { ids, imported }: MergedConversations,
): Promise<void> {
  const theirs = await readJson<DraftsFile>(from);
  const ours = (await readJson<DraftsFile>(to)) ?? { version: 1, owners: {} };
  let isChanged = false;
  for (const [owner, drafts] of Object.entries(theirs?.owners ?? {})) {
    const own = ours.owners[owner] ?? [];
    const added = drafts
      .filter(
        ({ id, conversationId }) => imported.has(conversationId) && own.every((draft) => draft.id !== id),
      )
      .map((draft) => ({ ...draft, conversationId: ids.conversation_id.get(draft.conversationId) ?? null }));
    if (added.length === 0) continue;
    // The newest is the last.
    ours.owners[owner] = [...added, ...own];
    isChanged = true;
  }
  if (isChanged) await writeFileAtomically(to, JSON.stringify(ours, null, 2));
}

async function readJson<Content extends object>(path: string): Promise<Content | undefined> {
  const text = await readFile(path, 'utf8').catch(nothingIfMissing);
  return text === undefined ? undefined : JSON.parse(text);
}
