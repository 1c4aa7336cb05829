import { formatGrouped, roundFixed } from '../rounding.ts';

/** 12, 1.20 or 4.4076: as many decimals as the price needs. */
export function formatUnitPrice(price: number): string {
  const rounded = roundFixed(price, 4);
  return Number.isInteger(rounded) ? formatGrouped(rounded, 0) : formatGrouped(rounded, 4, 2);
}
