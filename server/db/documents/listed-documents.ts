import { createHash } from 'node:crypto';
import { settledQuotations } from '../../../shared/crm/settled-quotations.ts';
import type { DueQuotations, ListedDocument } from '../../../shared/documents/document-types.ts';
import { latestRevisions } from '../../../shared/documents/quotation-family.ts';
import { documentValidity } from '../../../shared/documents/validity.ts';
import { latestSales } from '../crm/customer-sales-repository.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import type { SqlValue } from '../engine/parameter-values.ts';
import { requireOwner } from '../records.ts';
import type { DocumentRowPart } from './document-facts.ts';

/** What is asked of many documents at once. It reads their columns alone. */
export const listedDocuments = { dueQuotations, standingQuotations };

interface ListedRow extends Omit<ListedDocument, 'payload'> {
  currency: ListedDocument['payload']['currency'];
  total: number;
  issueDate: string;
  validUntil: string;
  rowPart: string;
}

/** The owner's documents that fit a condition, whose parameters begin at `$2`. */
export async function selectListed(
  handle: DatabaseTransaction,
  owner: string,
  condition: string,
  values: readonly SqlValue[],
): Promise<ListedDocument[]> {
  requireOwner(owner);
  const { rows } = await handle.query<ListedRow>(
    `SELECT id, type, number, revision, root_id AS "rootId", parent_id AS "parentId", quote_id AS "quoteId",
       contact_id AS "contactId", conversation_id AS "conversationId", status, message_id AS "messageId",
       created_at AS "createdAt", deleted_at AS "deletedAt", currency, total, issue_date AS "issueDate",
       valid_until AS "validUntil", row_json AS "rowPart"
     FROM workbench_documents WHERE owner_user_id = $1 AND ${condition}`,
    [owner, ...values],
  );
  return rows.map(({ currency, total, issueDate, validUntil, rowPart, revision, ...document }) => ({
    ...document,
    revision: Number(revision),
    payload: { currency, total, issueDate, validUntil, ...(JSON.parse(rowPart) as DocumentRowPart) },
  }));
}

type StandingQuotation = Pick<
  ListedDocument,
  'id' | 'rootId' | 'revision' | 'number' | 'status' | 'conversationId' | 'createdAt' | 'deletedAt'
> & { validUntil: string };

/** Those whose validity matters to anybody, the newest first: in their last version, while nobody knows how they ended. */
async function readStanding(handle: DatabaseTransaction, owner: string): Promise<StandingQuotation[]> {
  requireOwner(owner);
  const { rows } = await handle.query<StandingQuotation>(
    `SELECT id, root_id AS "rootId", revision, number, status, conversation_id AS "conversationId",
       created_at AS "createdAt", deleted_at AS "deletedAt", valid_until AS "validUntil"
     FROM workbench_documents
     WHERE owner_user_id = $1 AND type = 'QUOTATION' AND conversation_id IN (SELECT id FROM conversations)
     ORDER BY created_at DESC, id`,
    [owner],
  );
  const settled = settledQuotations(rows, await latestSales(handle, owner), Date.now());
  const standing = rows.filter(({ status, deletedAt }) => status !== 'void' && deletedAt === null);
  return latestRevisions(standing).filter(({ id }) => !settled.has(id));
}

/** The ids of those whose validity matters to anybody. */
async function standingQuotations(handle: DatabaseTransaction, owner: string): Promise<ReadonlySet<string>> {
  return new Set((await readStanding(handle, owner)).map(({ id }) => id));
}

/** Those to tell of above the page, on a day. */
async function dueQuotations(
  handle: DatabaseTransaction,
  owner: string,
  today: string,
): Promise<DueQuotations> {
  const due = (await readStanding(handle, owner)).filter(({ validUntil }) => {
    const { expired, expiring } = documentValidity({ payload: { validUntil } }, today);
    return expired || expiring;
  });
  const [first] = due;
  const key = due.map(({ id, validUntil }) => `${id}:${validUntil}`).sort();
  return {
    count: due.length,
    key: first ? createHash('sha256').update(key.join('|')).digest('hex') : '',
    first: first ? { id: first.id, number: first.number, validUntil: first.validUntil } : null,
  };
}
