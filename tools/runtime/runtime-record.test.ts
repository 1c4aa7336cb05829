import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { newDataRoot } from '../../test/builders/api-process.ts';
import { inheritedInstance } from './instance-lock.ts';
import { readRuntime, readRuntimeSync, writeRuntime } from './runtime-record.ts';

let root: string;
beforeEach(() => {
  root = newDataRoot();
  vi.stubEnv('VORN_DATA_ROOT', root);
});
afterEach(() => {
  vi.unstubAllEnvs();
});

test('an API server knows the launch that started it, and no other', async () => {
  expect(await inheritedInstance()).toBeNull();
  const record = { launchId: 'launch', pid: 4711, requestedApiPort: 3200, webPort: 5291 };
  await writeRuntime(record, { VORN_DATA_ROOT: root });
  for (const [launchId, expected] of [
    ['launch', record],
    ['earlier-launch', null],
    [undefined, null],
  ] as const) {
    vi.stubEnv('WORKBENCH_LAUNCH_ID', launchId);
    expect(await inheritedInstance()).toEqual(expected);
  }
});

test('a damaged record counts as none', async () => {
  await writeRuntime({ launchId: 'launch', pid: 4711 });
  for (const content of ['', 'null', '[]']) {
    await writeFile(join(root, '.data', 'runtime.json'), content);
    expect(readRuntimeSync()).toBeNull();
    expect(await readRuntime()).toBeNull();
  }
});
