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
