import { type Currency, currencies } from '../currencies.ts';
import { DomainError } from '../domain-error.ts';

/** One `base` is worth `rate` of `quote`. */
export interface ExchangeRate {
  base: Currency;
  quote: Currency;
  rate: number;
  /** "identity", "manual", "cached", the service's own name, or two of them for a way through dollars. */
  source: string;
  fetchedAt: string;
  /** The owner set it, or a part of it. */
  manual: boolean;
}

export interface ExchangeRateSnapshot {
  base: Currency;
  rates: ExchangeRate[];
  warning: string | null;
}

export type ExchangeConversion = ExchangeRate & { warning: string | null };

const HOUR_MS = 3_600_000;
export const RATE_LIFETIME_MS = 24 * HOUR_MS;

/** Every currency against one, from the rates that are known. What can't be worked out is left out, and named. */
export function exchangeSnapshot(
  known: readonly ExchangeRate[],
  base: Currency,
  now: Date,
): ExchangeRateSnapshot {
  const rateTo = (quote: Currency): ExchangeRate | undefined => {
    if (quote === base) return identityRate(base, now);
    const direct = directRate(known, base, quote);
    if (direct) return direct;
    const [toBase, toQuote] = [base, quote].map((currency) =>
      currency === 'USD' ? identityRate('USD', now) : directRate(known, 'USD', currency),
    );
    return toBase && toQuote && crossRate(toBase, toQuote);
  };
  const rates = currencies.flatMap((currency) => rateTo(currency) ?? []);
  const missing = currencies.filter((currency) => !rates.some(({ quote }) => quote === currency));
  const ages = known
    .filter(({ manual }) => !manual)
    .map(({ fetchedAt }) => now.getTime() - Date.parse(fetchedAt));
  const oldest = Math.max(0, ...ages);
  const warnings = [
    oldest >= RATE_LIFETIME_MS && `汇率 ${Math.floor(oldest / HOUR_MS)} 小时前，更新失败，沿用上次值`,
    missing.length > 0 && `${missing.join('、')} 汇率不可用，请手动设置`,
  ].filter((warning) => warning !== false);
  return { base, rates, warning: warnings.length > 0 ? warnings.join('；') : null };
}

/** A currency in itself: known without any rate. */
export function identityRate(currency: Currency, now: Date): ExchangeRate {
  const fetchedAt = now.toISOString();
  return { base: currency, quote: currency, rate: 1, source: 'identity', fetchedAt, manual: false };
}

/** One pair, with the warning that stands over all rates. */
export function conversionBetween(
  known: readonly ExchangeRate[],
  base: Currency,
  quote: Currency,
  now: Date,
): ExchangeConversion {
  const { rates, warning } = exchangeSnapshot(known, base, now);
  const rate = rates.find((row) => row.quote === quote);
  if (rate) return { ...rate, warning };
  throw new DomainError(
    'EXCHANGE_RATE_UNAVAILABLE',
    503,
    '所选币种汇率不可用，请设置手动汇率，或先使用成本币种预览',
  );
}

/** What the owner set wins, in whichever direction it was entered. */
function directRate(
  known: readonly ExchangeRate[],
  base: Currency,
  quote: Currency,
): ExchangeRate | undefined {
  const forward = known.find((rate) => rate.base === base && rate.quote === quote);
  const backward = known.find((rate) => rate.base === quote && rate.quote === base);
  if (!backward || (forward && (forward.manual || !backward.manual))) return forward;
  return { ...backward, base, quote, rate: 1 / backward.rate };
}

function crossRate(toBase: ExchangeRate, toQuote: ExchangeRate): ExchangeRate {
  const parts = [toBase, toQuote].filter(({ source }) => source !== 'identity');
  const [fetchedAt = toBase.fetchedAt] = [toBase.fetchedAt, toQuote.fetchedAt].toSorted();
  return {
    base: toBase.quote,
    quote: toQuote.quote,
    rate: toQuote.rate / toBase.rate,
    source: [...new Set(parts.map(({ source }) => source))].join(' / '),
    fetchedAt,
    manual: toBase.manual || toQuote.manual,
  };
}
