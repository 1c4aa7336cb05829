/**
 * Three roundings that look alike and are not: 1.115 becomes 1.12, 1.11 and "1.12", 1.005 becomes 1, 1 and "1.01".
 * Which one a price goes through decides the last cent, so each rule names its own.
 */

/** For the pricing rules: scales, rounds halves up, scales back. */
export function roundScaled(value: number, decimals: number): number {
  const scale = 10 ** decimals;
  return Math.round(value * scale) / scale;
}

/** For quotations and documents: rounds the number as it is stored, which may lie just below the half it shows. */
export function roundFixed(value: number, decimals: number): number {
  return Number(value.toFixed(decimals));
}

/** For texts, from a number or a decimal text: thousands commas, halves of the written number away from zero, zeros beyond `leastDecimals` dropped. */
export function formatGrouped(
  value: number | `${number}`,
  decimals: number,
  leastDecimals = decimals,
): string {
  return new Intl.NumberFormat('en-US', {
    minimumFractionDigits: leastDecimals,
    maximumFractionDigits: decimals,
    signDisplay: 'negative',
  }).format(value);
}

/** Adds amounts in hundredths, which binary numbers hold exactly. Null as soon as one of them is not known. */
export function sumAmounts(amounts: readonly (number | null)[]): number | null {
  let hundredths = 0;
  for (const amount of amounts) {
    if (amount === null || !Number.isFinite(amount)) return null;
    hundredths += Math.round(amount * 100);
  }
  return hundredths / 100;
}
