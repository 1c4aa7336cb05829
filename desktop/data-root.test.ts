import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { newDataRoot } from '../test/builders/api-process.ts';
import { findDataRoot, rememberDataRoot } from './data-root.ts';

test('a development run, a portable and an installed copy each find their data', async () => {
  const project = newDataRoot();
  const folder = join(project, 'tools/quorvel');
  const place = {
    environment: { VORN_DATA_ROOT: join(project, 'chosen') },
    packaged: false,
    applicationRoot: join(project, 'source'),
    executable: join(folder, 'Quorvel.exe'),
    userDataFolder: join(project, 'roaming/Ostrel'),
    appDataFolder: join(project, 'roaming'),
  };
  expect(findDataRoot(place)).toBe(join(project, 'chosen'));
  expect(findDataRoot({ ...place, environment: { VORN_DATA_ROOT: '' } })).toBe(join(project, 'source'));

  const packaged = { ...place, packaged: true };
  mkdirSync(join(folder, 'unpacked'), { recursive: true });
  expect(findDataRoot(packaged)).toBe(folder);
  mkdirSync(join(project, '.data'));
  writeFileSync(join(project, 'tools/.data'), 'a file');
  expect(findDataRoot(packaged)).toBe(project);
  const unpacked = { ...packaged, executable: join(folder, 'unpacked/Quorvel.exe') };
  expect(findDataRoot({ ...unpacked, environment: { PORTABLE_EXECUTABLE_DIR: folder } })).toBe(project);
  mkdirSync(join(folder, '.data'));
  expect(findDataRoot(packaged)).toBe(folder);

  writeFileSync(join(folder, 'vorn-installed.json'), '{}');
  expect(findDataRoot(packaged)).toBe(place.userDataFolder);
  expect(findDataRoot({ ...packaged, appDataFolder: undefined })).toBe(place.userDataFolder);

  await rememberDataRoot(place.userDataFolder, folder);
  expect(readFileSync(join(place.userDataFolder, 'data-location.json'), 'utf8')).toBe(
    JSON.stringify({ root: folder }),
  );
});
