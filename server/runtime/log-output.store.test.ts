import { pino } from 'pino';
import { expect, test } from 'vitest';
import { testDatabase } from '../../test/engines/test-database.ts';
import { discreet } from './log-output.ts';

const database = await testDatabase();

test('a failure is logged without the words of the customer that it was about', async () => {
  const lines: string[] = [];
  const logger = pino(discreet, { write: (line: string) => lines.push(line) });
  const error = await database
    .query('SELECT id FROM messages WHERE occurred_at = $1 AND nothing = $1', ['Call me at home'])
    .catch((failure: unknown) => failure);
  logger.warn({ err: error, body: 'Call me at home' }, 'a step failed');
  expect(lines.join()).toMatch(/"code":"\w+"/);
  expect(lines.join()).not.toContain('Call me');
});
