import { bindStores } from '../bind-stores.ts';
import type { Database } from '../engine/database.ts';
import { knowledgeBatches } from './knowledge-batch.ts';
import { knowledgeEntries } from './knowledge-entries.ts';
import { knowledgeImports } from './knowledge-imports.ts';
import { knowledgeInbox } from './knowledge-inbox.ts';

export type KnowledgeRepository = ReturnType<typeof knowledgeRepository>;

/** What an owner knows: read and written by hand, searched for drafts and replies, and fed by what is adopted of them. */
export function knowledgeRepository(database: Database) {
  return bindStores(database, knowledgeEntries, knowledgeImports, knowledgeInbox, knowledgeBatches);
}
