import type { Currency } from '../currencies.ts';
import type { ExchangeConversion } from './exchange-rate.ts';
import type { FreightEstimate } from './freight-settings.ts';
import type { LandedQuote } from './landed-quote.ts';
import type { LaneRate } from './lane-rates.ts';
import type { PricedProduct } from './quote-basis.ts';
import type { LandedQuoteRequest } from './quote-request.ts';

/** The charge for the sea leg of the whole shipment. */
export interface OceanQuote {
  status: 'missing' | 'manual' | 'matched';
  source: 'missing' | 'input' | 'lane';
  amount: number | null;
  currency: Currency;
  /** The same in the currency of the product's costs. */
  costAmount: number | null;
  costCurrency: Currency;
  /** The revenue tons that are paid for in a shared container. */
  rt: number | null;
  lane: LaneRate | null;
  expired: boolean;
  message: string;
}

/** Marks a price whose rate has expired. */
export interface ExpiredRate {
  estimate: true;
  rateUpdatedAt: string;
  expiredOn: string;
}

/** Whether a leg of the way is in the price, and how fresh its rate is. */
export interface LegCoverage extends Partial<ExpiredRate> {
  required: boolean;
  included: boolean;
  source: 'missing' | 'input' | 'template' | 'estimate' | 'lane';
  validity: 'not-required' | 'missing' | 'current' | 'expired' | 'unknown';
}

export interface QuoteFreight extends FreightEstimate, Partial<ExpiredRate> {
  /** For readers that know one flag: `coverage` tells of each leg. */
  included: boolean;
  coverage: { inland: LegCoverage; ocean: LegCoverage };
  /** As documents print it. */
  statement: string;
}

/** What the owner sees of a price. Customers get `toSafeQuote` of it. */
export interface OwnerQuote extends LandedQuote {
  /** Nobody has given them yet: no customer's document may be made before. */
  missingCosts: { key: string; label: string }[];
  ocean?: OceanQuote;
  freight: QuoteFreight;
  /** What was priced, with this line's shares of the shipment, so that it can be priced again. */
  resolvedCalculation: LandedQuoteRequest;
  resolvedProduct: PricedProduct;
}

/** The rate that a document was priced at: one `from` is worth `rate` of `to`. */
export interface DocumentExchangeRate {
  from: Currency;
  to: Currency;
  rate: number;
  source: 'manual' | 'api';
  /** When the rate was fetched or set, however much later it is used. */
  capturedAt: string;
}

/** A price with the receipt of the rates that it rests on. */
export interface ReceiptedQuote extends OwnerQuote {
  /** From costs to price. It warns of every old rate that the price rests on. */
  exchange: ExchangeConversion;
  /** Where costs and price have different currencies. */
  exchangeRate?: DocumentExchangeRate;
  /** For a product that is saved. */
  exchangeToken?: string;
}
