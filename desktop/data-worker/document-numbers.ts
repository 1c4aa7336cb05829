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

interface DocumentNumbers {
  /** How many documents of each type an owner has numbered on each day. */
  days: Row[];
  /** By the first document of a family, how many revisions it has had. */
  families: Row[];
}

export async function documentNumbers(source: DatabaseTransaction): Promise<DocumentNumbers> {
  const { rows: days } = await source.query<Row>('SELECT * FROM workbench_document_sequences');
  const { rows: families } = await source.query<Row>(
    `SELECT root_id AS id, GREATEST(MAX(revision), MAX(revisions_given)) AS revisions FROM workbench_documents
     WHERE revision > 1 OR revisions_given > 1 GROUP BY root_id`,
  );
  return { days, families };
}

/** No number is given out again that a document bears elsewhere. */
export async function raiseDocumentNumbers(
  target: DatabaseTransaction,
  { days, families }: DocumentNumbers,
): Promise<void> {
  await target.query(
    `INSERT INTO workbench_document_sequences AS stored
     SELECT * FROM json_populate_recordset(NULL::workbench_document_sequences, $1)
     ON CONFLICT (owner_user_id, type, issue_date)
       DO UPDATE SET sequence = GREATEST(stored.sequence, excluded.sequence)`,
    [JSON.stringify(days)],
  );
  await target.query(
    `UPDATE workbench_documents AS root SET revisions_given = had.revisions
     FROM json_to_recordset($1) AS had(id TEXT, revisions INTEGER)
     WHERE root.id = had.id AND had.revisions > (
       SELECT GREATEST(MAX(revision), MAX(revisions_given)) FROM workbench_documents AS known
       WHERE known.owner_user_id = root.owner_user_id AND known.root_id = root.id)`,
    [JSON.stringify(families)],
  );
}
