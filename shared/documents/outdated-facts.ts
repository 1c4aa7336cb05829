import type { DocumentParty, DocumentPayload } from './document-payload.ts';
import type { TradeDocument } from './document-types.ts';

/** What the owner's defaults say of who sells and where the money goes. */
export type PresentSeller = Partial<Pick<DocumentPayload, 'seller' | 'bankName' | 'bankAccount' | 'swift'>>;

/** What is no longer true in a document that may be sent. For its owner alone: it tells costs. */
export interface OutdatedFacts {
  /** The latest version, if this is an earlier one. */
  newer: TradeDocument | null;
  /**
   * An earlier version that this one was not made of, or the quotation that the customer got last, and the names of what changed in
   * it alone.
   */
  missed: { version: TradeDocument; changes: string[] } | null;
  /** The customer's number, if the document would go to a former one. */
  phone: string | null;
  /** The buyer as they may read it, where the document names none, or an earlier program as only the owner does. */
  buyer: DocumentParty | null;
  /** Where a product comes from, if the customer would read it as the place where they fetch the goods. */
  supplierPlace: string | null;
  /** The products whose specifications may lead the customer to a supplier, or tell what was paid. */
  supplierTraces: string | null;
  /** Lines that cost more by now, with commission, than the customer would pay. */
  prices: { model: string; unitPrice: number; breakEven: number }[];
  /** What the defaults say otherwise, to be taken over. It may stand here on purpose, for this one customer. */
  present: PresentSeller;
}
