import { mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { openDatabase } from './open-database.ts';

test('a new installation has all tables at once, and is never replaced', async () => {
  const root = await mkdtemp(join(tmpdir(), 'open-database-'));
  onTestFinished(() => rm(root, { recursive: true }));
  // What a first start leaves that was interrupted.
  await mkdir(join(root, 'pgdata.new'));
  await writeFile(join(root, 'pgdata.new', 'PG_VERSION'), '1');

  const open = () => openDatabase({ databaseClient: 'embedded', embeddedDbPath: join(root, 'pgdata') });
  const first = await open();
  await first.query(`UPDATE media_retention_settings SET retention_days = 7`);
  await first.close();
  const second = await open();
  const { rows } = await second.query('SELECT retention_days FROM media_retention_settings');
  await second.close();
  expect(rows).toEqual([{ retention_days: 7 }]);
  expect(await readdir(root)).toEqual(['pgdata']);
});
