import type { Currency } from '../currencies.ts';
import type { DocumentStatus, DocumentType } from '../documents/document-types.ts';
import type { CustomerClassification, TaskMetadata } from './crm-workflow.ts';
import type { SalesSum } from './sales-records.ts';

// What stands beside an open chat: who the customer is, what was promised, offered and sold.

/** Something to do for a customer. */
export interface ClientTask {
  id: string;
  contactId: string;
  conversationId: string;
  text: string;
  /** Completed or cancelled. */
  done: boolean;
  dueAt: string | null;
  createdAt: string;
  updatedAt: string;
  /** When it was last completed, also of one that was opened again. */
  completedAt: string | null;
  /** Missing on tasks older than these notes: nobody has confirmed them. */
  metadata?: TaskMetadata;
}

/** A trade document without what only the owner may know of it. */
export interface LedgerDocument {
  id: string;
  type: DocumentType;
  number: string;
  revision: number;
  rootId: string;
  createdAt: string;
  status: DocumentStatus;
  currency: Currency | null;
  total: number | null;
  payment: string;
  lines: { model: string; incoterm: string; unitPrice: number; quantity: number; unit: string }[];
}

export interface ClientPanelSnapshot {
  classification: CustomerClassification;
  /** Those of the conversation, the oldest first. */
  tasks: ClientTask[];
  contactId: string;
  /** Null while the contact is no customer. */
  customerId: string | null;
  /** The stage that a person set for the contact, in all of its chats. */
  stageOverride: string | null;
  /** What the sale is stuck at. */
  blocker: string;
  /** The contact's documents from all chats, the newest first. */
  ledger: LedgerDocument[];
  /** What was offered, by currency. */
  totals: { currency: string; amount: number | null }[];
  /** What was won, by currency. */
  salesSummary: SalesSum[];
  documentCount: number;
  /** Not known: a won deal says nothing of money received. */
  dealCount: null;
  dealAmount: null;
}

/** What customers may see of a product. */
export interface CatalogueProduct {
  model: string;
  name: string;
  category: string;
  images: string[];
  /** Pictures that the message leaves out: those on no website of the owner's. */
  picturesLeftOut: number;
  tierPrices: { quantity: string; unitPrice: string }[];
}

export type CatalogueFormat = 'images' | 'prices';

export const pricedTiers = ({ tierPrices }: Pick<CatalogueProduct, 'tierPrices'>) =>
  tierPrices.filter(({ unitPrice }) => unitPrice.trim() !== '');

/** The products as a message to a customer, who can't open the addresses of pictures that lie here. */
export function catalogueText(products: readonly CatalogueProduct[], format: CatalogueFormat): string {
  return products
    .map((product) => {
      const { model, name, images } = product;
      const prices = pricedTiers(product).map(({ quantity, unitPrice }) => `${quantity}: ${unitPrice}`);
      return format === 'prices'
        ? [model, ...prices]
        : [`${model} · ${name}`, ...prices, ...images.filter((image) => /^https?:\/\//i.test(image))];
    })
    .map((lines) => lines.join('\n'))
    .join('\n\n');
}
