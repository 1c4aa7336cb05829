import { bindStores } from '../bind-stores.ts';
import type { Database } from '../engine/database.ts';
import { draftQuotations } from './draft-quotations.ts';
import { draftRuns } from './draft-runs.ts';
import { draftSnapshots } from './draft-snapshots.ts';
import { draftSummaries } from './draft-summaries.ts';

export type AiDraftRepository = ReturnType<typeof aiDraftRepository>;

/** The reply drafts of each conversation: the run that writes them, their result, and what older messages came down to. */
export function aiDraftRepository(database: Database) {
  return bindStores(database, draftRuns, draftSnapshots, draftSummaries, draftQuotations);
}
