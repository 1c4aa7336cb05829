import type { Incoterm } from './incoterm-fees.ts';

/** The only fields of a quote that may leave the system. */
export const quoteSafeFields = [
  'incoterm',
  'currency',
  'unitPrice',
  'totalPrice',
  'breakdown',
  'riskNote',
  'nextTier',
] as const;

export interface SafeQuote {
  incoterm: Incoterm;
  currency: string;
  unitPrice: number;
  totalPrice: number;
  breakdown: { label: string; quantity: number; unitPrice: number; totalPrice: number }[];
  riskNote: string;
  /** How many more units reach the next price, and what each then saves. */
  nextTier: { qty: number; savePerUnit: number } | null;
}

/** Built field by field, so that no cost travels along with a field that somebody adds later. */
export function toSafeQuote(quote: SafeQuote): SafeQuote {
  const { incoterm, currency, unitPrice, totalPrice, riskNote, nextTier } = quote;
  return {
    incoterm,
    currency,
    unitPrice,
    totalPrice,
    breakdown: quote.breakdown.map((line) => ({
      label: line.label,
      quantity: line.quantity,
      unitPrice: line.unitPrice,
      totalPrice: line.totalPrice,
    })),
    riskNote,
    nextTier: nextTier && { qty: nextTier.qty, savePerUnit: nextTier.savePerUnit },
  };
}
