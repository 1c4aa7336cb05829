import type { DocumentSaleTier } from '../../../shared/documents/document-payload.ts';
import { customerQuantityTiers } from '../../../shared/documents/quantity-prices.ts';
import { missingCostsOf } from '../../../shared/pricing/missing-costs.ts';
import { breakEvenPrice } from '../../../shared/pricing/tier-prices.ts';
import { costsAtQuantity, type LineToCost } from './costs-today.ts';

/** What a customer reads of larger quantities: the tiers as the owner saved them. */
export async function lineQuantityPrices(line: LineToCost): Promise<DocumentSaleTier[]> {
  const { lookups, product, request } = line;
  const saved = await lookups.quantityPricing(product.id);
  return payingTiers(line, customerQuantityTiers(product, saved, request));
}

/**
 * Costs and rates have moved since tiers were saved, perhaps with other goods in their shipment, and a printed price can be
 * held against the owner: once one of them would be a loss for this line, none is told.
 */
export async function payingTiers(line: LineToCost, tiers: DocumentSaleTier[]): Promise<DocumentSaleTier[]> {
  for (const { minQty, unitPrice } of tiers) {
    const quote = await costsAtQuantity(line, minQty);
    // Nobody can tell what they cost today.
    if (!quote || missingCostsOf(quote).length > 0) return [];
    if (breakEvenPrice(quote) > unitPrice) return [];
  }
  return tiers;
}
