import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { serve } from '../../../test/builders/loopback-server.ts';
import { OperationSettingsStore } from './operation-settings-store.ts';
import { newerVersion, UpdateChecker } from './update-checker.ts';

const defaults = { updateFeedUrl: '', conversationHourlyLimit: 60, globalHourlyLimit: 300 };

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'operations-'));
});
afterAll(() => rm(folder, { recursive: true }));

test('settings outlive a restart, with what else the file holds of the owner', async () => {
  const path = join(folder, 'operations.json');
  const stored = { version: 1, owners: { u_wang: { note: 'kept' }, u_li: { settings: { old: 1 } } } };
  await writeFile(path, JSON.stringify(stored));
  const store = new OperationSettingsStore(path);
  await store.load();
  expect(store.settings('u_wang')).toEqual(defaults);
  expect(store.settings('u_li')).toEqual(defaults);

  const settings = { ...defaults, updateFeedUrl: 'https://updates.example/feed.json' };
  expect(await store.save('u_wang', { updateFeedUrl: ` ${settings.updateFeedUrl} ` })).toEqual(settings);
  const next = new OperationSettingsStore(path);
  await next.load();
  expect(next.settings('u_wang')).toEqual(settings);
  expect(JSON.parse(await readFile(path, 'utf8')).owners).toEqual({
    u_wang: { note: 'kept', settings },
    u_li: stored.owners.u_li,
  });
});

test('an unreadable file ends the start and stays', async () => {
  const path = join(folder, 'broken.json');
  await writeFile(path, '{"version":1');
  await expect(new OperationSettingsStore(path).load()).rejects.toThrow(
    '操作策略配置无法读取，请检查配置文件',
  );
  expect(await readFile(path, 'utf8')).toBe('{"version":1');
});

test.each([
  { updateFeedUrl: 'ftp://updates.example' },
  { updateFeedUrl: 'updates/feed.json' },
  { updateFeedUrl: 'https://updates.example/'.padEnd(2049, 'x') },
  { conversationHourlyLimit: 0 },
  { globalHourlyLimit: 1.5 },
  { interval: 3 },
])('refuses the settings %j', async (settings) => {
  const store = new OperationSettingsStore(undefined);
  await expect(store.save('u_wang', settings)).rejects.toThrow();
  expect(store.settings('u_wang')).toEqual(defaults);
});

const manifest = { version: '1.3.0', notes: '更稳定', url: 'https://updates.example/setup.exe' };

/** A feed that gives one answer, after it was released. */
async function startFeed(answer: { status?: number; body: string }) {
  const state = { requests: 0, release: () => {} };
  const released = new Promise<void>((resolve) => {
    state.release = resolve;
  });
  const server = createServer(async (_request, response) => {
    state.requests++;
    await released;
    response.writeHead(answer.status ?? 200, { location: '/' }).end(answer.body);
  });
  const settings = new OperationSettingsStore(undefined);
  const url = await serve(server);
  await settings.save('u_wang', { updateFeedUrl: url });
  const log: string[] = [];
  const checker = new UpdateChecker({
    settings,
    currentVersion: '1.2.9',
    log: (line) => log.push(line),
    now: () => Date.parse('2026-03-01T08:00:00Z'),
    limitMs: 60_000,
  });
  return { url, settings, checker, log, state };
}

test('two checks at once ask once, and a new address forgets the answer of the old one', async () => {
  const { settings, checker, state } = await startFeed({ body: JSON.stringify(manifest) });
  const unchecked = { state: 'unconfigured', currentVersion: '1.2.9', message: '尚未检查更新' };
  expect(checker.status('u_wang')).toEqual(unchecked);

  const checks = [checker.check('u_wang'), checker.check('u_wang')];
  state.release();
  const available = {
    state: 'available',
    currentVersion: '1.2.9',
    checkedAt: '2026-03-01T08:00:00.000Z',
    manifest: { ...manifest, notes: ['更稳定'], mandatory: false },
    message: '有新版本 1.3.0',
  };
  expect(await Promise.all(checks)).toEqual([available, available]);
  expect(state.requests).toBe(1);
  expect(checker.status('u_wang')).toEqual(available);

  const late = checker.check('u_wang');
  await settings.save('u_wang', {});
  checker.clear('u_wang');
  expect(await late).toEqual(available);
  const nowhere = { ...unchecked, message: '未配置版本清单地址，自动检查已跳过' };
  expect(checker.status('u_wang')).toEqual(nowhere);
  const skipped = { ...unchecked, message: '未配置版本清单地址，已跳过检查' };
  expect(await checker.check('u_wang')).toEqual(skipped);
  expect(checker.status('u_wang')).toEqual(skipped);
});

const json = (changes: object) => JSON.stringify({ ...manifest, ...changes });
test.each([
  ['the version that runs', 'latest', { body: json({ version: '1.2.9' }) }],
  ['131,072 bytes', 'available', { body: json({ notes: '' }).padEnd(131_072) }],
  ['131,073 bytes', 'error', { body: json({ notes: '' }).padEnd(131_073) }],
  ['a redirect', 'error', { status: 301, body: json({}) }],
  ['a failure', 'error', { status: 500, body: json({}) }],
  ['no JSON', 'error', { body: '<html>' }],
  ['an unknown member', 'error', { body: json({ script: 'x' }) }],
  ['an installer over HTTP', 'error', { body: json({ url: 'http://updates.example/setup.exe' }) }],
  ['51 notes', 'error', { body: json({ notes: Array(51).fill('') }) }],
])('a feed with %s gives "%s"', async (_, expected, answer) => {
  const { url, checker, log, state } = await startFeed(answer);
  state.release();
  expect(await checker.check('u_wang')).toMatchObject({ state: expected });
  expect(log).toEqual(expected === 'error' ? ['update check failed: network or invalid manifest'] : []);
  expect(log.join()).not.toContain(url);
});

test.each([
  ['1.2.10', '1.2.9', true],
  ['1.2.3', '1.2.3-beta.1', true],
  ['1.2.3-rc.1', '1.2.3-beta.2', false],
  ['1.2.3', '1.2.3', false],
  ['1.2.3-rc.1', '1.2.3', false],
  ['2.0.0-beta', '1.9.9', true],
  ['1.9.9', '2.0.0', false],
])('%s is newer than %s: %s', (incoming, current, expected) => {
  expect(newerVersion(incoming, current)).toBe(expected);
});
