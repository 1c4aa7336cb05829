import type { DocumentLine } from './document-payload.ts';
import type { TradeDocument } from './document-types.ts';

// Which documents belong together.

/** What makes two lines the same goods: the product, or else what the user typed. */
export const lineIdentity = ({ productId, model, name }: DocumentLine): string => productId || model || name;

/** Two quotations for the same goods are revisions of one another, whatever the order, quantities and prices. */
export function quotationIdentity(lines: readonly DocumentLine[]): string {
  return JSON.stringify([...new Set(lines.map(lineIdentity))].toSorted());
}

/** The invoices, packing lists and contracts that a quotation led to, each in its latest revision. */
export function quoteDocuments(
  documents: readonly TradeDocument[],
  quotation: TradeDocument,
): TradeDocument[] {
  const latest = new Map<string, TradeDocument>();
  for (const document of documents) {
    const { type, rootId, parentId, revision } = document;
    const belongs =
      document.quoteId === quotation.quoteId || parentId === quotation.id || parentId === quotation.rootId;
    if (document.deletedAt || type === 'QUOTATION' || !belongs) continue;
    if (document.conversationId !== quotation.conversationId) continue;
    const known = latest.get(rootId);
    if (!known || revision > known.revision) latest.set(rootId, document);
  }
  return [...latest.values()];
}
