/** No database holds an earlier one. */
export const earliestInstant = '0001-01-01T00:00:00.000Z';

/** The day "YYYY-MM-DD" on which the instant falls in a zone: an IANA name, or an offset such as "+08:00". */
export function calendarDay(instant: Date | string, zone: string): string {
  const parts = dayFormat(zone).formatToParts(new Date(instant));
  const part = (type: string) => parts.find((candidate) => candidate.type === type)?.value;
  return `${part('year')}-${part('month')}-${part('day')}`;
}

/** The day that comes so many days after another. */
export function dateAfter(day: string, days: number): string {
  return new Date(Date.parse(day) + days * 86_400_000).toISOString().slice(0, 10);
}

/** Making a format takes many times as long as using it. */
const dayFormats = new Map<string, Intl.DateTimeFormat>();

function dayFormat(zone: string): Intl.DateTimeFormat {
  let format = dayFormats.get(zone);
  if (!format) {
    format = new Intl.DateTimeFormat('en-US', {
      timeZone: zone,
      year: 'numeric',
      month: '2-digit',
      day: '2-digit',
    });
    dayFormats.set(zone, format);
  }
  return format;
}
