import {
  appendFileSync,
  closeSync,
  existsSync,
  openSync,
  readFileSync,
  writeFileSync,
  writeSync,
} from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { newDataRoot } from '../test/builders/api-process.ts';
import { shortenLog } from './child-log.ts';

test('a long log starts anew under its writer, and the last one is kept', async () => {
  const root = newDataRoot();
  const [path, last] = [join(root, 'api.log'), join(root, 'api.last.log')];
  await shortenLog(path);
  writeFileSync(path, 'first\n');
  const writer = openSync(path, 'a');
  await shortenLog(path);
  expect(existsSync(last)).toBe(false);

  appendFileSync(path, 'x'.repeat(20 * 1024 * 1024));
  await shortenLog(path);
  writeSync(writer, 'second\n');
  closeSync(writer);
  expect(readFileSync(path, 'utf8')).toBe('second\n');
  expect(readFileSync(last, 'utf8')).toMatch(/^first\nx+$/);
});
