import { z } from 'zod';
import { currencySchema } from '../currencies.ts';
import { basisSchema, type Product } from '../products/product.ts';

// What is paid once for a shipment, however many products travel in it.

export const shipmentFeeLabels = {
  inlandFreight: '内陆包干',
  exportCustoms: '出口报关',
  portCharges: '起运港杂费',
  loadingCost: '装船费',
  freightCost: '国际运费',
  destinationCharges: '目的港费用',
  lastMile: '末端配送',
};
export type ShipmentFeeKey = keyof typeof shipmentFeeLabels;
export const shipmentFeeKeys = Object.keys(shipmentFeeLabels) as [ShipmentFeeKey, ...ShipmentFeeKey[]];

export const feeBasisLabels = {
  perOrder: '每票',
  perUnit: '每件（历史口径）',
  perContainer: '每柜 / 本票',
};

export const shipmentFeeSchema = z.strictObject({
  /** Null: not known, which is not 0. */
  amount: z.number().min(0).max(1e12).nullable(),
  currency: currencySchema,
  basis: basisSchema,
});
export type ShipmentFee = z.infer<typeof shipmentFeeSchema>;
export type ShipmentFees = Record<ShipmentFeeKey, ShipmentFee>;

export const shipmentFeesInputSchema = z.strictObject({
  fees: z.record(z.enum(shipmentFeeKeys), shipmentFeeSchema),
});

interface FeeSource {
  productId: string;
  model: string;
  updatedAt: string;
}

export interface ShipmentFeeTemplate {
  fees: ShipmentFees;
  /** From which product a fee was taken over. */
  sources: Partial<Record<ShipmentFeeKey, FeeSource>>;
  /** What the products said, to look it up. */
  legacy: (FeeSource & { fees: Partial<ShipmentFees> })[];
  migratedAt: string;
  /** Null until the user saves it. */
  updatedAt: string | null;
  /** Products whose notice on this the user has closed. */
  acknowledged: string[];
}

export function emptyShipmentFees(): ShipmentFees {
  const unknown = { amount: null, currency: 'CNY', basis: 'perOrder' } as const;
  return Object.fromEntries(shipmentFeeKeys.map((key) => [key, { ...unknown }])) as ShipmentFees;
}

/** Fees used to stand on each product. The newest that has one gives it; no product and no unit is changed. */
export function migrateShipmentFees(products: Product[], now: Date): ShipmentFeeTemplate {
  const template: ShipmentFeeTemplate = {
    fees: emptyShipmentFees(),
    sources: {},
    legacy: [],
    migratedAt: now.toISOString(),
    updatedAt: null,
    acknowledged: [],
  };
  const descending = (a: string, b: string) => (a === b ? 0 : a < b ? 1 : -1);
  const newestFirst = products.toSorted(
    (a, b) => descending(a.updatedAt, b.updatedAt) || descending(a.id, b.id),
  );
  for (const product of newestFirst) {
    const source = { productId: product.id, model: product.model, updatedAt: product.updatedAt };
    const fees = ownShipmentFees(product);
    for (const key of shipmentFeeKeys) {
      const fee = fees[key];
      if (!fee || template.sources[key]) continue;
      template.fees[key] = fee;
      template.sources[key] = source;
    }
    if (Object.keys(fees).length > 0) template.legacy.push({ ...source, fees });
  }
  return template;
}

/** What stands on the product itself, from before there was a template or out of a price list. */
export function ownShipmentFees(product: Product): Partial<ShipmentFees> {
  const { feeBasis, costCurrency: currency } = product;
  return Object.fromEntries(
    shipmentFeeKeys
      .filter((key) => product[key] > 0)
      .map((key) => [key, { amount: product[key], currency, basis: feeBasis[key] ?? 'perUnit' }]),
  );
}
