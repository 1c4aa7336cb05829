import type { feeBasisKeys, Product, ProductInput } from '../products/product.ts';
import { roundFixed } from '../rounding.ts';

// What every quotation of a product reads in the same way.

/** A product as it is stored, or as somebody is still typing it. */
export type PricedProduct = ProductInput & Partial<Pick<Product, 'id' | 'updatedAt'>>;

/** The first that fits, in the order in which the owner wrote them. */
export function tierAt({ qtyTiers }: Pick<ProductInput, 'qtyTiers'>, qty: number) {
  return qtyTiers.find(({ minQty, maxQty }) => minQty <= qty && (maxQty === null || maxQty >= qty));
}

export type ProductFee = (typeof feeBasisKeys)[number];

/** A fee that is paid for an order or a container is shared by its units. */
export function feePerUnit(product: ProductInput, fee: ProductFee, qty: number): number {
  return feeBasis(product, fee) === 'perUnit' ? product[fee] : product[fee] / qty;
}

export function feeBasis(product: ProductInput, fee: ProductFee) {
  return product.feeBasis[fee] ?? (fee === 'bankFee' ? 'perOrder' : 'perUnit');
}

/** Yen have no smaller coin. */
export function totalIn(currency: string, amount: number): number {
  return roundFixed(amount, currency === 'JPY' ? 0 : 2);
}

export const isPayable = (total: number) => Number.isFinite(total) && total <= 1e15;
