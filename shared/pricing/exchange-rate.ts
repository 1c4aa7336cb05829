import { type Currency, currencies } from '../currencies.ts';
import { documentDay } from '../documents/validity.ts';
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
  /** The pair has no rate of its own: this one rests on what a dollar is worth. */
  byDollar?: true;
}

export interface ExchangeRateSnapshot {
  base: Currency;
  rates: ExchangeRate[];
  warning: string | null;
}

export type ExchangeConversion = ExchangeRate & { warning: string | null };

const HOUR_MS = 3_600_000;
const LIFETIME_MS = 24 * HOUR_MS;
const OWN_LIFETIME_MS = 7 * LIFETIME_MS;

const ageOf = (fetchedAt: string, now: Date) => now.getTime() - Date.parse(fetchedAt);
const isFreshAge = (age: number) => age >= 0 && age < LIFETIME_MS;

/** Of today. One from a day to come was fetched while the clock was wrong, and may be as old as any. */
export const isFreshRate = (fetchedAt: string, now: Date) => isFreshAge(ageOf(fetchedAt, now));

/** Every currency against one, from the rates that are known. What can't be worked out is left out, and named. */
export function exchangeSnapshot(
  known: readonly ExchangeRate[],
  base: Currency,
  now: Date,
): ExchangeRateSnapshot {
  const rates = currencies.flatMap((quote) => joined(ratesBetween(known, base, quote, now)) ?? []);
  const missing = currencies.filter((currency) => !rates.some(({ quote }) => quote === currency));
  const warnings = [
    staleWarning(known, now),
    missing.length > 0 ? `${missing.join('、')} 汇率不可用，请手动设置` : null,
  ].filter((warning) => warning !== null);
  return { base, rates, warning: warnings.length > 0 ? warnings.join('；') : null };
}

/** What the owner set is theirs to renew, and counts for every price until then: they are reminded of it. */
function ownRateWarning(rates: readonly ExchangeRate[], now: Date): string | null {
  // One of tomorrow was set a moment ago, by a clock that was ahead.
  const isOld = ({ manual, fetchedAt }: ExchangeRate) =>
    manual && !(Math.abs(ageOf(fetchedAt, now)) < OWN_LIFETIME_MS);
  const times = rates.filter(isOld).map(({ fetchedAt }) => fetchedAt);
  const [since] = times.toSorted();
  return since === undefined ? null : `手动汇率自 ${documentDay(since)} 起未更新，请核对`;
}

/** Of what was fetched. */
function staleWarning(rates: readonly ExchangeRate[], now: Date): string | null {
  const ages = rates.filter(({ manual }) => !manual).map(({ fetchedAt }) => ageOf(fetchedAt, now));
  if (ages.every(isFreshAge)) return null;
  const hours = Math.floor(Math.max(...ages) / HOUR_MS);
  return ages.some((age) => age < 0)
    ? '汇率更新失败，沿用上次值'
    : `汇率 ${hours} 小时前，更新失败，沿用上次值`;
}

/** A currency in itself: known without any rate. */
export function identityRate(currency: Currency, now: Date): ExchangeRate {
  const fetchedAt = now.toISOString();
  return { base: currency, quote: currency, rate: 1, source: 'identity', fetchedAt, manual: false };
}

/** One pair, with a warning if a rate that it rests on is old. */
export function conversionBetween(
  known: readonly ExchangeRate[],
  base: Currency,
  quote: Currency,
  now: Date,
): ExchangeConversion {
  const parts = ratesBetween(known, base, quote, now);
  const rate = joined(parts);
  const warnings = [staleWarning(parts, now), ownRateWarning(parts, now)].filter(
    (warning) => warning !== null,
  );
  if (rate) return { ...rate, warning: warnings.join('；') || null };
  throw new DomainError(
    'EXCHANGE_RATE_UNAVAILABLE',
    503,
    '所选币种汇率不可用，请设置手动汇率，或先使用成本币种预览',
  );
}

/** What a pair rests on: its own rate, or what a dollar is worth in either currency. Nothing while one isn't known. */
function ratesBetween(
  known: readonly ExchangeRate[],
  base: Currency,
  quote: Currency,
  now: Date,
): ExchangeRate[] {
  if (base === quote) return [identityRate(base, now)];
  const direct = directRate(known, base, quote);
  if (direct) return [direct];
  const toBase = directRate(known, 'USD', base);
  const toQuote = directRate(known, 'USD', quote);
  return toBase && toQuote ? [toBase, toQuote] : [];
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

function joined([rate, toQuote]: readonly ExchangeRate[]): ExchangeRate | undefined {
  if (!rate || !toQuote) return rate;
  const toBase = rate;
  const [fetchedAt = toBase.fetchedAt] = [toBase.fetchedAt, toQuote.fetchedAt].toSorted();
  return {
    base: toBase.quote,
    quote: toQuote.quote,
    rate: toQuote.rate / toBase.rate,
    source: [...new Set([toBase.source, toQuote.source])].join(' / '),
    fetchedAt,
    manual: toBase.manual || toQuote.manual,
    byDollar: true,
  };
}
