import type { Currency } from '../currencies.ts';
import { formatGrouped, roundFixed } from '../rounding.ts';

// How documents write prices, as text and in the cells of a workbook. Nobody calculates with these texts.

export const amountDecimals = (currency: Currency): number => (currency === 'JPY' ? 0 : 2);

/** 1,250.00, or 1,250 yen. */
export function formatAmount(amount: number, currency: Currency): string {
  const decimals = amountDecimals(currency);
  return formatGrouped(roundFixed(amount, decimals), decimals);
}

/** As it is printed: amounts follow from this price, not from decimals that nobody reads. */
export const unitPriceOf = (price: number): number => roundFixed(price, 4);

/** 12, 1.20 or 4.4076: as many decimals as the price needs. */
export function formatUnitPrice(price: number, hasThousandsCommas = true): string {
  const rounded = unitPriceOf(price);
  const text = Number.isInteger(rounded) ? formatGrouped(rounded, 0) : formatGrouped(rounded, 4, 2);
  return hasThousandsCommas ? text : text.replaceAll(',', '');
}

/** 0.4500: costs stand under each other, point under point. */
export const formatCost = (amount: number): string => formatGrouped(roundFixed(amount, 4), 4);

export const amountNumberFormat = (currency: Currency): string => (currency === 'JPY' ? '#,##0' : '#,##0.00');

export const unitPriceNumberFormat = (price: number): string =>
  Number.isInteger(roundFixed(price, 4)) ? '#,##0' : '#,##0.00##';
