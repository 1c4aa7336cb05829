import type { SchemaVersion } from '../schema-version.ts';
import { addColumns } from '../table-changes.ts';

/** After an older backup came back, the first document of a family knows of revisions that the tables have lost. */
export const revisionsGiven: SchemaVersion = {
  version: 55,
  name: 'revisions_given',
  apply: (transaction) => addColumns(transaction, 'workbench_documents', { revisions_given: 'INTEGER' }),
};
