import { analyticsAmount } from '../../shared/crm/analytics.ts';

/** "USD 1,250.00", on every page that tells what was offered or sold. A text is a decimal that no binary number has rounded. */
export function moneyText(currency: string | null, amount: number | string | null): string {
  return `${currency ?? ''} ${analyticsAmount(amount, currency)}`.trim();
}

/** The same for a sum, whose parts may not all be known. */
export function sumText({ currency, amount }: { currency: string | null; amount: number | string | null }) {
  return amount === null ? `${currency ?? '币种未知'} 金额待确认` : moneyText(currency, amount);
}
