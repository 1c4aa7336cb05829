import { expect, test } from 'vitest';
import { newDataRoot } from '../test/builders/api-process.ts';
import { readFiles, smallestData, writeFiles } from '../test/builders/data-root.ts';
import { DataSafety } from '../tools/data-safety/data-safety.ts';
import { backUpWhenDue } from './start-backup.ts';

test('a start makes a backup when the last one is a day old, and none for a new user', async () => {
  const [dataRoot, defaultDirectory] = [newDataRoot(), newDataRoot()];
  const dataSafety = new DataSafety({ dataRoot, defaultDirectory });
  const lines: string[] = [];
  const log = (line: string) => lines.push(line);
  async function backupsAfterStart(): Promise<string[]> {
    await backUpWhenDue({ dataSafety, dataRoot, environment: {}, log });
    return (await dataSafety.status()).records.map((record) => record.source);
  }
  function letHoursPass(hours: number): void {
    const createdAt = new Date(Date.now() - hours * 3_600_000).toISOString();
    for (const [name, text] of Object.entries(readFiles(defaultDirectory))) {
      const isManifest = name.endsWith('.json');
      if (isManifest)
        writeFiles(defaultDirectory, { [name]: JSON.stringify({ ...JSON.parse(text), createdAt }) });
    }
  }

  expect(await backupsAfterStart()).toEqual([]);
  writeFiles(dataRoot, smallestData);
  expect(await backupsAfterStart()).toEqual(['启动自动备份']);
  letHoursPass(23);
  expect(await backupsAfterStart()).toHaveLength(1);
  letHoursPass(25);
  expect(await backupsAfterStart()).toHaveLength(2);
  expect(lines).toEqual([]);

  letHoursPass(25);
  writeFiles(dataRoot, { '.env': 'DATABASE_CLIENT=mysql' });
  expect(await backupsAfterStart()).toHaveLength(2);
  expect(lines).toEqual(['automatic backup failed code=DATA_ERROR']);
});
