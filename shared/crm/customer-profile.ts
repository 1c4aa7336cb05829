import { amountsByCurrency } from './analytics.ts';
import type { CustomerRow } from './crm-customer.ts';
import type { Interaction, SalesProgress } from './crm-overview.ts';
import type { CustomerDocument, CustomerFact, CustomerMessage } from './customer-timeline.ts';

/** All that the owner knows of a customer. */
export interface CustomerProfile {
  /** As the list shows it. */
  customer: CustomerRow;
  /** Not known yet of anybody. */
  country: null;
  source: string;
  firstSeenAt: string;
  contacts: {
    id: string;
    accountId: string;
    accountName: string;
    name: string;
    alias: string;
    salesProgress: SalesProgress;
    interaction: Interaction;
  }[];
  conversations: {
    id: string;
    accountId: string;
    accountName: string;
    contactId: string;
    name: string;
    lastAt: string | null;
    hidden: boolean;
  }[];
  documents: CustomerDocument[];
  facts: CustomerFact[];
  messagePage: CustomerMessagePage;
  quotedAmounts: { currency: string; amount: number | null }[];
  /** What a model takes the stage for; a person decides. */
  aiSuggestion: { stage: string; reason: string; conversationId: string } | null;
  updatedAt: string;
}

export interface CustomerMessagePage {
  messages: CustomerMessage[];
  total: number;
  nextCursor: string | null;
}

interface QuotedDocument {
  rootId: string;
  revision: number;
  type: string;
  status: string;
  currency: string | null;
  amount: number | null;
}

/** What was offered, by currency: of each quotation the last revision that was sent. */
export function groupCustomerQuoteAmounts(
  documents: readonly QuotedDocument[],
): { currency: string; amount: number | null }[] {
  const newest = new Map<string, QuotedDocument>();
  for (const document of documents) {
    if (document.type !== 'QUOTATION' || document.status !== 'sent') continue;
    const known = newest.get(document.rootId);
    if (!known || document.revision > known.revision) newest.set(document.rootId, document);
  }
  return amountsByCurrency([...newest.values()]);
}
