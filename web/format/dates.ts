// "h23" and not "hour12: false", which writes midnight as 24:00.
const localDateTime = new Intl.DateTimeFormat('zh-CN', {
  year: 'numeric',
  month: 'numeric',
  day: 'numeric',
  hour: '2-digit',
  minute: '2-digit',
  second: '2-digit',
  hourCycle: 'h23',
});

/** "2025/3/18 08:31:07" in the time zone of this computer. */
export function formatLocalDateTime(instant: string): string {
  return localDateTime.format(new Date(instant));
}

const localDay = new Intl.DateTimeFormat('zh-CN');
const localClock = new Intl.DateTimeFormat('zh-CN', { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' });
const localMonthDay = new Intl.DateTimeFormat('zh-CN', { month: 'numeric', day: 'numeric' });

/** "2025/3/18" in the time zone of this computer. */
export function formatLocalDay(instant: string | number): string {
  return localDay.format(new Date(instant));
}

/** "08:31" in the time zone of this computer. */
export function formatLocalClock(instant: string): string {
  return localClock.format(new Date(instant));
}

/** The time of what happened today, else the day: as short as a list needs it. */
export function formatListTime(instant: string, now: number): string {
  const isToday = formatLocalDay(instant) === formatLocalDay(now);
  return isToday ? formatLocalClock(instant) : localMonthDay.format(new Date(instant));
}

const shanghaiDateTime = new Intl.DateTimeFormat('zh-CN', {
  timeZone: 'Asia/Shanghai',
  year: 'numeric',
  month: 'numeric',
  day: 'numeric',
  hour: '2-digit',
  minute: '2-digit',
  hourCycle: 'h23',
});

/** "2025/3/18 08:31" in China, wherever this computer stands: the days of customers are counted there. */
export function formatShanghaiDateTime(instant: string | null): string {
  return instant ? shanghaiDateTime.format(new Date(instant)) : '—';
}

const shanghaiTime = new Intl.DateTimeFormat('zh-CN', {
  timeZone: 'Asia/Shanghai',
  month: 'numeric',
  day: 'numeric',
  hour: '2-digit',
  minute: '2-digit',
  hourCycle: 'h23',
});

/** The same without the year, for what is near: "3/18 08:31". */
export function formatShanghaiTime(instant: string | null): string {
  return instant ? shanghaiTime.format(new Date(instant)) : '—';
}

/** Texts of the server name times as they are stored. */
export function withShanghaiTimes(text: string): string {
  return text.replace(/\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(?:\.\d+)?Z/g, formatShanghaiDateTime);
}
