import { expect, test } from 'vitest';
import { nextDaily } from './time-zone.ts';

test.each([
  [9, 0, 'Asia/Shanghai', '2026-03-10T00:59:30Z', '2026-03-10T01:00:30.000Z'],
  // The minute that it is now comes again tomorrow.
  [9, 0, 'Asia/Shanghai', '2026-03-10T01:00:30Z', '2026-03-11T01:00:30.000Z'],
  [0, 0, 'Europe/Berlin', '2026-03-10T12:00:00Z', '2026-03-10T23:00:00.000Z'],
  // That night clocks go from 2:00 to 3:00.
  [2, 30, 'Europe/Berlin', '2026-03-29T00:00:00Z', '2026-03-30T00:30:00.000Z'],
])('%i:%i in %s, seen from %s', (hour, minute, zone, now, next) => {
  expect(nextDaily(hour, minute, zone, Date.parse(now))).toBe(next);
});
