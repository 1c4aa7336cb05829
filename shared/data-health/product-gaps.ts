import type { Product } from '../products/product.ts';

// What a product lacks before it can be quoted: the health check counts by these rules, the library filters by them.

type Quotable = Pick<
  Product,
  'hsCode' | 'rebate_rate' | 'rebate_source' | 'cartonQty' | 'cartonWeight' | 'cbm' | 'exwPrice'
>;

export function missingHs({ hsCode, rebate_rate, rebate_source }: Quotable): string[] {
  const hasRebate = rebate_source !== 'missing' && rebate_rate >= 0 && rebate_rate <= 100;
  return named({ 'HS 编码': hsCode.trim() !== '', 退税率: hasRebate });
}

export function missingDimensions({ cartonQty, cartonWeight, cbm }: Quotable): string[] {
  return named({ 单件重量: cartonQty > 0 && cartonWeight > 0, 单件体积: cartonQty > 0 && cbm > 0 });
}

const gaps = {
  hs: (product: Quotable) => missingHs(product).length > 0,
  dimensions: (product: Quotable) => missingDimensions(product).length > 0,
  cost: ({ exwPrice }: Quotable) => exwPrice === null || !Number.isFinite(exwPrice),
};

export type ProductHealthFilter = keyof typeof gaps;

export function isProductHealthFilter(filter: string): filter is ProductHealthFilter {
  return Object.hasOwn(gaps, filter);
}

/** Whether the product lacks what the filter names. Any other filter shows every product. */
export function productMatchesHealth(product: Quotable, filter: string): boolean {
  return !isProductHealthFilter(filter) || gaps[filter](product);
}

function named(present: Record<string, boolean>): string[] {
  return Object.keys(present).filter((name) => !present[name]);
}
