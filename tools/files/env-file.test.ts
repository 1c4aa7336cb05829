import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { readEnvFile, writeEnvFile } from './env-file.ts';

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'env-file-'));
});
afterAll(() => rm(folder, { recursive: true }));

test('values read back unchanged, in their order', async () => {
  const file = join(folder, 'written.env');
  const values = {
    WINDOWS_PATH: 'C:\\new\\bin',
    SHARE: '\\\\server\\tables\\',
    PLAIN: '.data/whatsapp/media',
    EMPTY: '',
    BLANKS: ' a # b ',
    DOUBLE: 'say "hello"',
    TWO_QUOTES: `it's "new"\\n`,
    ALL_QUOTES: 'a "b" \'c\' `d`',
    LINES: 'first\nPLAIN=second',
    CHINESE: '外贸 $HOME',
  };
  await writeEnvFile(file, values);
  expect(Object.entries(readEnvFile(file))).toEqual(Object.entries(values));
  const text = await readFile(file, 'utf8');
  expect(text).toContain('\nPLAIN=".data/whatsapp/media"\nEMPTY=""\n');
  expect(text.endsWith('\n')).toBe(false);

  const unwritable = writeEnvFile(file, { KEY: `"secret'\`` });
  await expect(unwritable).rejects.toThrow('The value of KEY cannot be written to a .env file');
  expect(await readFile(file, 'utf8')).toBe(text);
});

test('a file saved by a Windows editor is read, a missing one is empty', async () => {
  const file = join(folder, 'edited.env');
  await writeFile(file, '\uFEFFWEB_PORT=5300\r\n# note\r\n\r\nAPI_PORT = "3300" # local\r\n');
  expect(readEnvFile(file)).toEqual({ WEB_PORT: '5300', API_PORT: '3300' });
  expect(readEnvFile(join(folder, 'missing.env'))).toEqual({});
  expect(() => readEnvFile(folder)).toThrow();
});
