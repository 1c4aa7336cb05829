import { expect, test } from 'vitest';
import { calendarDay } from './calendar-day.ts';
import { calendarDaySchema } from './field-schemas.ts';

test.each([
  ['2026-03-05T15:59:59.999Z', 'Asia/Shanghai', '2026-03-05'],
  ['2026-03-05T16:00:00.000Z', 'Asia/Shanghai', '2026-03-06'],
  ['2026-01-01T02:00:00.000Z', 'America/New_York', '2025-12-31'],
  // Shanghai had summer time in 1988; business periods keep the plain offset.
  ['1988-07-01T15:30:00.000Z', 'Asia/Shanghai', '1988-07-02'],
  ['1988-07-01T15:30:00.000Z', '+08:00', '1988-07-01'],
])('%s in %s is %s', (instant, zone, day) => {
  expect(calendarDay(instant, zone)).toBe(day);
  expect(calendarDay(new Date(instant), zone)).toBe(day);
});

test.each([
  ['2028-02-29', true],
  ['2026-02-29', false],
  ['2026-3-5', false],
])('%s is a day: %s', (value, valid) => {
  expect(calendarDaySchema.safeParse(value).success).toBe(valid);
});
