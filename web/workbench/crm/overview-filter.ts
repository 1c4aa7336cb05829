import { shanghaiPeriod, type TimeRange } from '../../../shared/crm/analytics.ts';
import { customOverviewRange, type OverviewPeriod, shanghaiDate } from '../../../shared/crm/crm-overview.ts';

/** The period that both views of customers speak of. The days count only in a period of its own choice. */
export interface OverviewFilter {
  period: OverviewPeriod;
  start: string;
  end: string;
}

/** This week up to today. */
export function defaultOverviewFilter(now = Date.now()): OverviewFilter {
  return { period: 'week', start: shanghaiDate(shanghaiPeriod('week', now).start), end: shanghaiDate(now) };
}

/** Refuses days that are none, and an end before the start. */
export function overviewFilterRange({ period, start, end }: OverviewFilter, now = Date.now()): TimeRange {
  return period === 'custom' ? customOverviewRange(start, end) : shanghaiPeriod(period, now);
}

/** The first and the last day. */
export function rangeText({ start, end }: TimeRange): string {
  return `${shanghaiDate(start)} — ${shanghaiDate(Date.parse(end) - 1)}`;
}
