import { currencyNames } from '../currencies.ts';
import type { DocumentExchangeRate } from '../pricing/owner-quote.ts';
import { formatGrouped } from '../rounding.ts';
import { documentDay } from './validity.ts';

/** The rate as a document prints it; nothing where there is none to tell. */
export function documentExchangeText(exchange: DocumentExchangeRate | undefined, language: string): string {
  if (!exchange || exchange.from === exchange.to) return '';
  const { from, to, capturedAt } = exchange;
  const day = documentDay(capturedAt);
  const rate = formatGrouped(exchange.rate, 4);
  return language === 'zh'
    ? `汇率：1 ${currencyNames[from]} = ${rate} ${currencyNames[to]}（${day}）`
    : `Exchange rate: 1 ${from} = ${rate} ${to} (as of ${day})`;
}
