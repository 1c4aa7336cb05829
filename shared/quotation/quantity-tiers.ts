import type { QuantityTier } from '../products/product.ts';

/** What a unit is sold for from a quantity on, and how that price came about. */
export interface QuantityTierRow {
  qty: number;
  marginPercent: number;
  unitPrice: number;
  costPerUnit: number;
  actualMargin: number;
  /** Sold for less than the owner wants to. */
  belowFloor: boolean;
  warnings: string[];
}

/** What is kept of a product whose tiers became sale prices. */
export interface QuantityPricingContext {
  kind: 'sale';
  currency: string;
  rows: QuantityTierRow[];
  /** The tiers that still tell what the product costs. */
  costTiers: QuantityTier[];
  generatedAt: string;
}
