import type { DocumentLine } from './document-payload.ts';
import type { ListedDocument } from './document-types.ts';

// Which documents belong together.

/** What makes two lines the same goods: the product, or else what the user typed. */
export const lineIdentity = ({ productId, model, name }: DocumentLine): string => productId || model || name;

/** Two quotations for the same goods are revisions of one another, whatever the order, quantities and prices. */
export function quotationIdentity(lines: readonly DocumentLine[]): string {
  return JSON.stringify([...new Set(lines.map(lineIdentity))].toSorted());
}

/** The invoices, packing lists and contracts that a quotation led to, each in its latest revision. */
export function quoteDocuments(
  documents: readonly ListedDocument[],
  quotation: ListedDocument,
): ListedDocument[] {
  const { id, rootId, quoteId, conversationId } = quotation;
  return latestRevisions(
    documents.filter(
      (document) =>
        !document.deletedAt &&
        document.type !== 'QUOTATION' &&
        document.conversationId === conversationId &&
        (document.quoteId === quoteId || document.parentId === id || document.parentId === rootId),
    ),
  );
}

/** Of each document the last revision among those given. */
export function latestRevisions<Known extends Pick<ListedDocument, 'rootId' | 'revision'>>(
  documents: readonly Known[],
): Known[] {
  const latest = new Map<string, Known>();
  for (const document of documents) {
    const known = latest.get(document.rootId);
    if (!known || document.revision > known.revision) latest.set(document.rootId, document);
  }
  return [...latest.values()];
}
