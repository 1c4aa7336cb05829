import { DomainError } from '../../../../shared/domain-error.ts';

/** A time without its zone, as the milliseconds that it would be in UTC. */
export type WallTime = number;

export const DAY_MS = 86_400_000;
/** Formatters are slow to make and large, and users name the zones. */
const FORMATTER_LIMIT = 100;
const formatters = new Map<string, Intl.DateTimeFormat>();

/** The clock of an IANA time zone. */
export function historyTimeZone(name: string): Intl.DateTimeFormat {
  const known = formatters.get(name);
  if (known) return known;
  const formatter = newFormatter(name);
  if (formatters.size > FORMATTER_LIMIT) formatters.clear();
  formatters.set(name, formatter);
  return formatter;
}

function newFormatter(timeZone: string): Intl.DateTimeFormat {
  try {
    return new Intl.DateTimeFormat('en-US', {
      timeZone,
      hourCycle: 'h23',
      year: 'numeric',
      month: 'numeric',
      day: 'numeric',
      hour: 'numeric',
      minute: 'numeric',
      second: 'numeric',
    });
  } catch {
    const message = '手机导出时区无效，请填写 IANA 时区，如 Asia/Shanghai';
    throw new DomainError('WHATSAPP_HISTORY_TIMEZONE', 422, message);
  }
}

/** The instant at which the zone's clocks showed this time. Where they were changed there may be none, or two. */
export function zonedHistoryTime(wallTime: WallTime, zone: Intl.DateTimeFormat): string {
  const nearby = [wallTime - DAY_MS, wallTime, wallTime + DAY_MS];
  const offsets = new Set(nearby.map((instant) => wallTimeAt(instant, zone) - instant));
  const instants = [...offsets]
    .map((offset) => wallTime - offset)
    .filter((instant) => wallTimeAt(instant, zone) === wallTime);
  const [instant] = instants;
  if (instant === undefined || instants.length > 1) {
    const message = '导出时间落在夏令时重复或不存在的时段，请核对手机当时的时区；本次未导入';
    throw new DomainError('WHATSAPP_HISTORY_DST', 422, message);
  }
  return new Date(instant).toISOString();
}

/** What the zone's clocks show. */
export function wallTimeAt(instant: number, zone: Intl.DateTimeFormat): WallTime {
  const [month = 0, day, year = 0, hour, minute, second] = (zone.format(instant).match(/\d+/g) ?? []).map(
    Number,
  );
  return Date.UTC(year, month - 1, day, hour, minute, second);
}
