import { expect, test } from 'vitest';
import { sessionReconnectDelay } from './network.ts';

test.each([
  // attempt, delay of a registered session, delay of a login
  [1, 5_000, 2_000],
  [5, 120_000, 30_000],
  [6, 300_000, undefined],
  [100, 300_000, undefined],
  [0, undefined, undefined],
  [1.5, undefined, undefined],
])('attempt %d', (attempt, registered, login) => {
  expect(sessionReconnectDelay(true, attempt)).toBe(registered);
  expect(sessionReconnectDelay(false, attempt)).toBe(login);
});
