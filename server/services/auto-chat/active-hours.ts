import { calendarDay } from '../../../shared/calendar-day.ts';
import type { AutoChatSettings } from '../../db/auto-chat/auto-chat-settings.ts';

type Hours = Pick<AutoChatSettings, 'activeHoursStart' | 'activeHoursEnd' | 'timezone'>;

/** From the first hour up to the second, also over midnight; the same hour twice means the whole day. */
export function withinActiveHours(
  { activeHoursStart, activeHoursEnd, timezone }: Hours,
  now: number,
): boolean {
  const { hour } = wallClock(timezone, now);
  if (activeHoursStart === activeHoursEnd) return true;
  return activeHoursStart < activeHoursEnd
    ? hour >= activeHoursStart && hour < activeHoursEnd
    : hour >= activeHoursStart || hour < activeHoursEnd;
}

/** When the day began that the zone has now, with the clock that it has now. */
export function startOfLocalDay(timezone: string, now: number): string {
  const midnight = Date.parse(`${calendarDay(new Date(now), timezone)}T00:00:00.000Z`);
  return new Date(midnight - offsetMinutes(timezone, now) * 60_000).toISOString();
}

/** Positive east of Greenwich. */
function offsetMinutes(timezone: string, now: number): number {
  const { year, month, day, hour, minute, second } = wallClock(timezone, now);
  return Math.round((Date.UTC(year, month - 1, day, hour, minute, second) - now) / 60_000);
}

function wallClock(timezone: string, now: number) {
  const format = new Intl.DateTimeFormat('en-GB', {
    timeZone: timezone,
    hourCycle: 'h23',
    year: 'numeric',
    month: 'numeric',
    day: 'numeric',
    hour: 'numeric',
    minute: 'numeric',
    second: 'numeric',
  });
  const parts = new Map(format.formatToParts(now).map(({ type, value }) => [type, Number(value)]));
  const part = (type: Intl.DateTimeFormatPartTypes) => parts.get(type) ?? 0;
  return {
    year: part('year'),
    month: part('month'),
    day: part('day'),
    hour: part('hour'),
    minute: part('minute'),
    second: part('second'),
  };
}
