// Kept for daily schedules: no feature calls this file yet.

const MINUTE_MS = 60_000;
const DAY_MINUTES = 24 * 60;

/** When clocks in the zone next show this time. A time that a change of clocks skips comes a day later. */
export function nextDaily(hour: number, minute: number, zone: string, now: number): string {
  const clock = new Intl.DateTimeFormat('en-GB', {
    timeZone: zone,
    hour: '2-digit',
    minute: '2-digit',
    hourCycle: 'h23',
  });
  const wanted = [hour, minute].map((part) => String(part).padStart(2, '0')).join(':');
  const first = now + MINUTE_MS;
  for (let minutes = 0; minutes <= 2 * DAY_MINUTES; minutes++) {
    const instant = new Date(first + minutes * MINUTE_MS);
    if (clock.format(instant) === wanted) return instant.toISOString();
  }
  return new Date(first + DAY_MINUTES * MINUTE_MS).toISOString();
}
