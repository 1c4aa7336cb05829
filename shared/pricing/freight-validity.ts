import { calendarDay } from '../calendar-day.ts';
import { ownTimeZone } from '../own-time-zone.ts';

// Freight rates age. Here is how long they hold, and what a document says about the freight in its prices.

const REVIEW_AFTER_DAYS = 90;
const VALID_DAYS = 180;
const DAY_MS = 86_400_000;

/** The day on which a freight rate is looked at: that of the machine, where its owner sits. */
export function freightToday(now = new Date()): string {
  return calendarDay(now, ownTimeZone());
}

interface FreightRateValidity {
  /** Null when nobody has confirmed the rate. */
  ageDays: number | null;
  needsReview: boolean;
  expired: boolean;
  overdueDays: number;
  /** Its last day. */
  expiredOn?: string;
}

export function freightRateValidity(confirmedOn: string | undefined, today: string): FreightRateValidity {
  const confirmed = dayNumber(confirmedOn);
  const current = dayNumber(today);
  const expiredOn = confirmed === null ? {} : { expiredOn: dayText(confirmed + VALID_DAYS) };
  if (confirmed === null || current === null) {
    return { ageDays: null, needsReview: false, expired: false, overdueDays: 0, ...expiredOn };
  }
  const ageDays = Math.max(0, current - confirmed);
  return {
    ageDays,
    needsReview: ageDays > REVIEW_AFTER_DAYS,
    expired: ageDays > VALID_DAYS,
    overdueDays: Math.max(0, ageDays - VALID_DAYS),
    ...expiredOn,
  };
}

/** Days since 1970; null for what is no day of the calendar. */
export function dayNumber(day: string | undefined): number | null {
  const time = day && /^\d{4}-\d\d-\d\d$/.test(day) ? Date.parse(day) : Number.NaN;
  return !Number.isNaN(time) && dayText(time / DAY_MS) === day ? time / DAY_MS : null;
}

const dayText = (dayNumber: number) => new Date(dayNumber * DAY_MS).toISOString().slice(0, 10);

interface FreightLeg {
  required: boolean;
  included: boolean;
}
/** Quotes of earlier versions know only whether freight is in the price. */
type FreightCoverage = boolean | { inland: FreightLeg; ocean: FreightLeg };

interface FreightCost {
  key: string;
  estimate?: boolean;
  expiredOn?: string;
}

export const isFreightCostItem = ({ key }: { key: string }) =>
  ['inland', 'freight', 'lastMile'].includes(key);

const freightExcludedStatement = 'Freight not included.';
const freightIncludedStatement = 'Ocean/Inland freight is subject to final booking. Rate valid for 7 days.';
const partlyIncludedStatement = 'Included freight is subject to final booking. Rate valid for 7 days.';
const words = {
  en: {
    inland: 'Inland freight not included.',
    ocean: 'Ocean freight not included.',
    expired: (day: string) => `Freight rate expired on ${day}, subject to reconfirmation.`,
  },
  zh: {
    inland: '不含内陆运费。',
    ocean: '不含海运费（国际运输）。',
    expired: (day: string) => `运价已于 ${day} 过期，须重新确认。`,
  },
};

/** What a document prints under its prices. `language` is that of the document. */
export function quoteFreightStatement(
  coverage: FreightCoverage,
  costItems: readonly FreightCost[],
  language = 'en',
): string {
  const { inland, ocean, expired } = language === 'zh' ? words.zh : words.en;
  const legs = typeof coverage === 'boolean' ? [] : [coverage.inland, coverage.ocean];
  const isIncluded =
    typeof coverage === 'boolean' ? coverage : legs.some((leg) => leg.required && leg.included);
  const missing = [inland, ocean].filter((_, index) => legs[index]?.required && !legs[index].included);
  if (!isIncluded) return [freightExcludedStatement, ...missing].join('\n');

  const expiredDays = costItems
    .filter((item) => isFreightCostItem(item) && item.estimate)
    .flatMap(({ expiredOn }) => (expiredOn && dayNumber(expiredOn) !== null ? [expiredOn] : []));
  const validity = [...new Set(expiredDays)].toSorted().map(expired);
  if (validity.length === 0) {
    validity.push(missing.length > 0 ? partlyIncludedStatement : freightIncludedStatement);
  }
  return [...missing, ...validity].join('\n');
}

export function freightStatementLines(statement: string): string[] {
  return statement
    .split(/\r?\n/)
    .map((line) => line.trim())
    .filter(Boolean);
}
