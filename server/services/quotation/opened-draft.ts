import type { Product } from '../../../shared/products/product.ts';
import type { QuotationDraft } from '../../../shared/quotation/quotation-draft.ts';
import { hasTypedValues } from '../../../shared/quotation/typed-values.ts';

/**
 * A draft to go on with. Earlier versions kept typed values without what they were typed for: a volume may be that of
 * another quantity, and an amount is in the currency of the product only while nobody has changed the product since.
 */
export async function openedDraft(
  draft: QuotationDraft,
  productOf: (id: string) => Promise<Product | null>,
): Promise<QuotationDraft> {
  const lines = draft.lines.map(async (line) => {
    const { pricing, productId, qty } = line;
    if (pricing.typedFor || !hasTypedValues(pricing)) return line;
    const product = await productOf(productId);
    const isUnchanged = product && Date.parse(product.updatedAt) <= Date.parse(draft.updatedAt);
    const costCurrency = isUnchanged ? product.costCurrency : null;
    return { ...line, pricing: { ...pricing, typedFor: { qty, shipmentQty: null, costCurrency } } };
  });
  return { ...draft, lines: await Promise.all(lines) };
}
