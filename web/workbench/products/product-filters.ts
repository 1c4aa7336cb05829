import {
  isProductHealthFilter,
  type ProductHealthFilter,
  productMatchesHealth,
} from '../../../shared/data-health/product-gaps.ts';
import type { Product } from '../../../shared/products/product.ts';

interface ProductFilters {
  search: string;
  /** Empty for all. */
  category: string;
  /** What the products lack; empty for all. */
  health: string;
}

export function filterProducts(
  products: readonly Product[],
  { search, category, health }: ProductFilters,
): Product[] {
  const wanted = search.trim().toLowerCase();
  return products.filter(
    (product) =>
      productMatchesHealth(product, health) &&
      (category === '' || product.category === category) &&
      `${product.model} ${product.name} ${product.category}`.toLowerCase().includes(wanted),
  );
}

export function categoriesOf(products: readonly Product[]): string[] {
  return [...new Set(products.map(({ category }) => category))].filter(Boolean).sort();
}

const healthLabels: Record<ProductHealthFilter, string> = {
  hs: '缺 HS 编码 / 退税率',
  dimensions: '缺重量 / 体积',
  cost: '缺含税成本',
};

/** Nothing for a filter that isn't about products. */
export function healthLabel(filter: string): string | undefined {
  return isProductHealthFilter(filter) ? healthLabels[filter] : undefined;
}
