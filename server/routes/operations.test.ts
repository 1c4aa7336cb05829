import { expect, test } from 'vitest';
import { serveRoutes } from '../../test/builders/route-server.ts';
import { OperationSettingsStore } from '../services/operations/operation-settings-store.ts';
import { UpdateChecker } from '../services/operations/update-checker.ts';
import { operationRoutes } from './operations.ts';

test('an owner changes the settings, checks for updates and decides about held messages', async () => {
  const settings = new OperationSettingsStore(undefined);
  const updates = new UpdateChecker({ settings, currentVersion: '1.2.9', log: () => {}, now: Date.now });
  const queue = {
    status: async (owner: string) => ({ owner, settings: settings.settings(owner) }),
    retry: async (...decision: string[]) => ({ ok: true, decision }),
    withdraw: async () => {},
  };
  const { ask } = await serveRoutes(operationRoutes({ settings, updates, queue }));

  const saved = { updateFeedUrl: 'http://127.0.0.1:1', conversationHourlyLimit: 60, globalHourlyLimit: 300 };
  expect(await ask('PUT', '/operations', { updateFeedUrl: 'http://127.0.0.1:1' })).toEqual({
    status: 200,
    body: saved,
  });
  expect((await ask('GET', '/operations')).body).toEqual({ owner: 'u_wang', settings: saved });
  expect(await ask('PUT', '/operations', { updateFeedUrl: 'feed.json' })).toMatchObject({
    status: 400,
    body: { details: { fieldErrors: { updateFeedUrl: ['请输入 http:// 或 https:// 地址'] } } },
  });

  expect((await ask('POST', '/updates/check')).body).toMatchObject({ state: 'error' });
  expect((await ask('GET', '/updates')).body).toMatchObject({ state: 'error' });
  await ask('PUT', '/operations', saved);
  expect((await ask('GET', '/updates')).body).toMatchObject({ message: '尚未检查更新' });

  expect((await ask('POST', '/send-queue/retry', { id: 'job' })).body).toEqual({
    ok: true,
    decision: ['u_wang', 'job', 'retry'],
  });
  expect(await ask('POST', '/send-queue/retry', { id: 'job', action: 'drop' })).toMatchObject({
    status: 400,
  });
});
