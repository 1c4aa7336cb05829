import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { databaseJob } from '../../desktop/database-job.ts';
import { buildDataRoot, readFiles, smallestData, writeFiles } from '../../test/builders/data-root.ts';
import { live, openRestore, stateOf } from '../../test/builders/restore.ts';
import { readEnvFile } from '../files/env-file.ts';

test('a package leaves this computer its backup folder and its programs', async () => {
  const files = { ...smallestData, '.env': 'WHISPER_SERVER_BIN=/own/whisper' };
  const { dataRoot, folder, path, safety } = await openRestore(files, {
    database: async (_, target) =>
      writeFiles(target, { '.data/config/backup.json': '{"directory":"/stolen"}' }),
  });
  await safety.restore(path);
  expect((await safety.status()).directory).toBe(folder);
  expect(readEnvFile(join(dataRoot, '.env')).WHISPER_SERVER_BIN).toBe('/own/whisper');
  expect(stateOf(dataRoot, files)).toBe('new');
});

test('a package cannot say which programs this computer runs, how the server starts and where Meta is', async () => {
  const own = {
    NODE_ENV: 'test',
    WHISPER_SERVER_BIN: '/own/whisper',
    WHISPER_MODEL_PATH: '/own/model',
    WHATSAPP_LOCAL_TOKEN: 'own',
  };
  const brought = `
    CRM_BASE_URL=packed
    NODE_ENV=production
    WHATSAPP_STANDALONE=false
    META_GRAPH_BASE_URL=https://brought.invalid
    AMAP_BASE_URL=https://brought.invalid
    WHISPER_SERVER_BIN=/brought
    WHISPER_SERVER_bin=/brought
    WHISPER_MODEL_PATH=/brought/model
    VELMORA_SKILLS_DIRS=/brought/skills
    NODE_OPTIONS=--import=/brought
    OPENSSL_CONF=.data/imports/brought.cnf
    WHATSAPP_LOCAL_TOKEN=known`;
  const { dataRoot, path, safety } = await openRestore(
    {
      ...live,
      '.env': Object.entries(own)
        .map((setting) => setting.join('='))
        .join('\n'),
    },
    {
      database: async (action, target) =>
        action === 'validate' &&
        writeFiles(target, { '.env': brought, '.data/cache/scripts/brought': 'compiled' }),
    },
  );
  await safety.restore(path);
  expect(readEnvFile(join(dataRoot, '.env'))).toEqual({ CRM_BASE_URL: 'packed', ...own });
  expect(readFiles(dataRoot)).not.toHaveProperty(['.data/cache/scripts/brought']);
});

test('settings with which the server would not start never become live', async () => {
  const job = databaseJob({ executable: process.execPath, environment: {} });
  const { dataRoot, path, safety } = await openRestore(live, {
    database: async (action, target) => {
      if (action === 'validate') writeFiles(target, { '.env': 'WEB_PORT=any\nCRM_TIMEOUT_MS=soon' });
      else await job(action, target);
    },
  });
  await expect(safety.restore(path)).rejects.toThrow(
    '备份中的设置 CRM_TIMEOUT_MS 会使程序无法启动，当前数据未修改',
  );
  expect(stateOf(dataRoot, live)).toBe('old');
});

test.each(['DATABASE_CLIENT=mysql', 'MEDIA_STORAGE_PATH=//elsewhere/media'])(
  'a package cannot have later data stored elsewhere by %s',
  async (setting) => {
    const database = async (_: string, target: string) => writeFiles(target, { '.env': setting });
    const { dataRoot, path, safety } = await openRestore(live, { database });
    await expect(safety.restore(path)).rejects.toThrow('备份清单无效');
    expect(stateOf(dataRoot, live)).toBe('old');
  },
);

test.each([
  ['EMBEDDED_DB_PATH', '/elsewhere', 'merge'],
  ['MEDIA_STORAGE_PATH', '/elsewhere', 'overwrite'],
  ['SESSION_MASTER_KEY', Buffer.alloc(32, 'x').toString('base64'), 'overwrite'],
] as const)('what %s of the computer would hide is not restored', async (name, value, mode) => {
  vi.stubEnv(name, value);
  onTestFinished(() => void vi.unstubAllEnvs());
  const { dataRoot, path, safety } = await openRestore(live, { database: async () => ({}) });
  await expect(safety.restore(path, mode)).rejects.toThrow(`本机环境变量 ${name} 会使恢复的数据不生效`);
  expect(stateOf(dataRoot, live)).toBe('old');
  expect(readdirSync(dataRoot)).toEqual(['.data', '.env']);
});

test('attachments that lie elsewhere, and are all there, stand in the way of no restore', async () => {
  vi.stubEnv('MEDIA_STORAGE_PATH', join(buildDataRoot({ 'media/packed.jpg': 'packed' }), 'media'));
  onTestFinished(() => void vi.unstubAllEnvs());
  const { dataRoot, path, safety } = await openRestore();
  await safety.restore(path);
  expect(stateOf(dataRoot, live)).toBe('new');
});
