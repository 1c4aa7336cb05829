import { join } from 'node:path';
import { expect } from 'vitest';
import { DataSafety, type DataSafetyOptions } from '../../tools/data-safety/data-safety.ts';
import { readEnvFile } from '../../tools/files/env-file.ts';
import { newDataRoot } from './api-process.ts';
import { buildDataRoot, readFiles, smallestData } from './data-root.ts';

/** The data that a restore finds. */
export const live = {
  ...smallestData,
  '.env': 'CRM_BASE_URL=live',
  '.data/whatsapp/media/live.jpg': 'live',
  '.data/config/backup.json': '{"retention":3}',
  '.data/config/installation-id': 'live',
  '.data/runtime.json': '{}',
  '.data/logs/shell.log': 'kept by a rollback',
};

/** A package of other data, and a data root into which it can be restored. */
export async function openRestore(
  files: Record<string, string> = live,
  options: Partial<DataSafetyOptions> = {},
) {
  const folder = newDataRoot();
  const packed = {
    ...smallestData,
    '.env': 'CRM_BASE_URL=packed',
    '.data/whatsapp/media/packed.jpg': 'packed',
  };
  const source = new DataSafety({ dataRoot: buildDataRoot(packed), defaultDirectory: folder });
  const { path } = await source.create();
  const dataRoot = buildDataRoot(files);
  const log: string[] = [];
  const needs = { dataRoot, defaultDirectory: folder, log: (line: string) => log.push(line), ...options };
  return { dataRoot, folder, path, log, safety: new DataSafety(needs) };
}

/** Whose data is live: a complete state or a failure. */
export function stateOf(dataRoot: string, before: Record<string, string>): 'old' | 'new' {
  const found = readFiles(dataRoot);
  const media = Object.keys(found).filter((name) => name.startsWith('.data/whatsapp/media/'));
  if (media[0] !== '.data/whatsapp/media/packed.jpg') {
    expect(found).toEqual(before);
    return 'old';
  }
  expect(media).toHaveLength(1);
  expect(readEnvFile(join(dataRoot, '.env')).CRM_BASE_URL).toBe('packed');
  expect(found['.data/config/backup.json']).toBe(before['.data/config/backup.json']);
  return 'new';
}
