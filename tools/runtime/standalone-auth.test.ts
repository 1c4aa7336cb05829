import { spawn } from 'node:child_process';
import { mkdtemp, readFile, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { loadStandaloneAuth } from './standalone-auth.ts';

const standalone = { WHATSAPP_STANDALONE: 'true' };
const token = 'aB'.repeat(32);
let root: string;
beforeAll(async () => {
  root = await mkdtemp(join(tmpdir(), 'standalone-auth-'));
});
afterAll(() => rm(root, { recursive: true }));

test('processes that start at once end with one private token, kept for later starts', async () => {
  const program = `
    import { loadStandaloneAuth } from ${JSON.stringify(import.meta.resolve('./standalone-auth.ts'))};
    process.stdout.write(loadStandaloneAuth().token);`;
  const env = { ...process.env, ...standalone, VORN_DATA_ROOT: root, WHATSAPP_LOCAL_TOKEN: '' };
  const tokens = await Promise.all(
    Array.from({ length: 6 }, () =>
      text(spawn(process.execPath, ['--input-type=module', '-e', program], { env, cwd: tmpdir() }).stdout),
    ),
  );
  const file = join(root, '.data', 'standalone-api.token');
  const stored = await readFile(file, 'utf8');
  expect(stored).toMatch(/^[0-9a-f]{64}$/);
  expect(new Set(tokens)).toEqual(new Set([stored]));
  if (process.platform !== 'win32') expect((await stat(file)).mode & 0o777).toBe(0o600);
  expect(loadStandaloneAuth(standalone, root)).toEqual({ token: stored, webOrigin: 'http://127.0.0.1:5290' });
});

test.each([undefined, 'TRUE', ' true', '1'])('WHATSAPP_STANDALONE %j means hosted mode', (value) => {
  expect(loadStandaloneAuth({ WHATSAPP_STANDALONE: value }, root)).toBeNull();
});

test.each([
  ['http://[::1]:5290', true],
  [' http://localhost:5291 ', true],
  ['http://127.0.0.1:5290/', false],
  ['http://127.0.0.1:80', false],
  ['http://0.0.0.0:5290', false],
  ['ftp://localhost', false],
])('the web origin %j: %s', (origin, accepted) => {
  const load = () =>
    loadStandaloneAuth({ ...standalone, WHATSAPP_LOCAL_TOKEN: ` ${token} `, WEB_ORIGIN: origin }, root);
  if (accepted) expect(load()).toEqual({ token, webOrigin: origin.trim() });
  else expect(load).toThrow('Standalone WEB_ORIGIN must be a loopback HTTP(S) origin');
});

test('a token of another form is refused', () => {
  const environment = { ...standalone, WHATSAPP_LOCAL_TOKEN: token.slice(1) };
  expect(() => loadStandaloneAuth(environment, root)).toThrow(
    'Standalone token must contain exactly 64 hexadecimal characters',
  );
});
