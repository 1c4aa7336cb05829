/*
 * Joins three lists of PostgreSQL statements into one list of versions, each with an `apply`
 * function. Applying a version runs its SQL text and then, for versions 31, 38 and 43, a step in
 * code that works on the rows in the same transaction.
 */
import type { DatabaseTransaction } from '../../../engine/database.ts';
import type { SchemaVersion } from '../../schema-version.ts';
import { linkContacts } from '../customers/link-contacts.ts';
import { storePastFacts } from '../customers/past-facts.ts';
import { insertSharedKnowledge } from '../knowledge/shared-knowledge.ts';
import { migrateLocalReads } from '../local-reads.ts';
import { versions1To6 } from './versions-1-6.ts';
import { versions7To21 } from './versions-7-21.ts';
import { versions22To43 } from './versions-22-43.ts';

/** What a version does with the rows, after its statements. */
const steps: Record<number, (transaction: DatabaseTransaction) => Promise<void>> = {
  31: insertSharedKnowledge,
  38: async (transaction) => {
    await linkContacts(transaction);
    await storePastFacts(transaction);
  },
  43: migrateLocalReads,
};

/** For PostgreSQL and the embedded engine. */
export const postgresVersions: readonly SchemaVersion[] = [
  ...versions1To6,
  ...versions7To21,
  ...versions22To43,
].map(({ version, name, sql }) => ({
  version,
  name,
  async apply(transaction) {
    await transaction.exec(sql);
    // Version 7, for one, has no entry in `steps`: the lookup gives undefined and the optional
    // call does nothing.
    await steps[version]?.(transaction);
  },
}));
