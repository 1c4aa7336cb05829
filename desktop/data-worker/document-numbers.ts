import type { Row } from '../../server/db/copy-to-mysql/canonical-values.ts';
import type { DatabaseTransaction } from '../../server/db/engine/database.ts';
import { type OnStep, open } from './open-copy.ts';

/** Lets a copied data root go on numbering where another one is, wherever that is further. */
export async function keepNumbers(targetRoot: string, sourceRoot: string, onStep?: OnStep): Promise<object> {
  // Read to the end first: the source may be damaged.
  const source = await open(sourceRoot, onStep);
  const numbers = await documentNumbers(source).finally(() => source.close());
  const target = await open(targetRoot, onStep);
  await raiseDocumentNumbers(target, numbers).finally(() => target.close());
  return {};
}

/** How many documents of each type an owner has numbered on each day. */
export async function documentNumbers(source: DatabaseTransaction): Promise<Row[]> {
  const { rows } = await source.query<Row>('SELECT * FROM workbench_document_sequences');
  return rows;
}

/** No number is given out again that a document bears elsewhere. */
export async function raiseDocumentNumbers(
  target: DatabaseTransaction,
  numbers: readonly Row[],
): Promise<void> {
  await target.query(
    `INSERT INTO workbench_document_sequences AS stored
     SELECT * FROM json_populate_recordset(NULL::workbench_document_sequences, $1)
     ON CONFLICT (owner_user_id, type, issue_date)
       DO UPDATE SET sequence = GREATEST(stored.sequence, excluded.sequence)`,
    [JSON.stringify(numbers)],
  );
}
