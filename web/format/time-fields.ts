/** The text that a date-and-time field takes, such as "2026-03-05T09:07"; empty without a valid time. */
export function toLocalDateTime(time: string | null | undefined): string {
  const date = new Date(time ?? '');
  if (Number.isNaN(date.getTime())) return '';
  const sameDigitsInUtc = new Date(date.getTime() - date.getTimezoneOffset() * 60_000);
  return sameDigitsInUtc.toISOString().slice(0, 16);
}

/** The instant that a date-and-time field means, or null when it is empty. */
export function fromLocalDateTime(field: string): string | null {
  const time = new Date(field);
  return Number.isNaN(time.getTime()) ? null : time.toISOString();
}

const SHANGHAI_AHEAD_MS = 8 * 60 * 60 * 1000;

/** The text for a field that means the time in China, wherever this computer stands. */
export function toShanghaiDateTime(time: string): string {
  return new Date(Date.parse(time) + SHANGHAI_AHEAD_MS).toISOString().slice(0, 16);
}

/** The instant that such a field means, or null when it is empty. */
export function fromShanghaiDateTime(field: string): string | null {
  const time = new Date(`${field}:00+08:00`);
  return Number.isNaN(time.getTime()) ? null : time.toISOString();
}
