import { expect, test } from 'vitest';
import { qrCountdown } from './qr-countdown.ts';

const now = Date.parse('2026-01-01T00:00:00.000Z');
const inSeconds = (seconds: number) => new Date(now + seconds * 1000).toISOString();

test.each([
  [{}, undefined, false],
  [{ qrExpiresAt: inSeconds(59.2), loginExpiresAt: inSeconds(80) }, 60, false],
  [{ qrExpiresAt: inSeconds(59), loginExpiresAt: inSeconds(3) }, 3, false],
  [{ loginExpiresAt: inSeconds(-5) }, 0, true],
  [{ qrExpiresAt: 'soon' }, undefined, false],
  [{ qrExpiresAt: inSeconds(59), automaticStopped: true }, 59, true],
])('a login with %j', (info, remaining, ended) => {
  expect(qrCountdown(info, now)).toEqual({ remaining, ended });
});
