import { Router } from 'express';
import { expect, test } from 'vitest';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { buildContact } from '../../../test/builders/contacts.ts';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { serveRoutes } from '../../../test/builders/route-server.ts';
import { buildWhatsAppWeb } from '../../../test/builders/whatsapp-web.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { Repository } from '../../db/repository.ts';
import { historySyncRoutes } from '../history/history-sync.ts';
import { linkedDeviceRoutes } from './linked-device.ts';

const database = await testDatabase();
const repository = new Repository(database);
const { whatsAppWeb, history: historySync, avatars } = buildWhatsAppWeb(database);

function serve(owner: string, officialOnly = false) {
  const needs = {
    repository,
    whatsAppWeb,
    avatars,
    historySync,
    officialOnly,
    removal: { removing: new Set<string>() },
    phoneHistory: { results: async () => [] },
  };
  return serveRoutes(Router().use(linkedDeviceRoutes(needs), historySyncRoutes(needs)), owner);
}

test('linking and its history are for linked numbers of the caller only', async () => {
  const ownerUserId = 'anna';
  const linked = await buildAccount(database, { ownerUserId });
  const meta = await buildAccount(database, { ownerUserId, provider: 'meta', priority: 200 });
  const chatOf = async (accountId: string) =>
    buildConversation(database, await buildContact(database, { accountId }));
  const [linkedChat, metaChat] = [await chatOf(linked.id), await chatOf(meta.id)];
  const phone = { phone: '+8613800138000' };
  const [anna, ben, strict] = [await serve('anna'), await serve('ben'), await serve('anna', true)];

  for (const [method, path, body, code] of [
    ['POST', '/accounts/:id/pause-login', undefined, 'PAIRING_PROVIDER_UNSUPPORTED'],
    ['POST', '/accounts/:id/refresh-login', undefined, 'PAIRING_PROVIDER_UNSUPPORTED'],
    ['POST', '/accounts/:id/pairing-code', phone, 'PAIRING_PROVIDER_UNSUPPORTED'],
    ['POST', '/accounts/:id/history-sync', undefined, 'HISTORY_PROVIDER_UNSUPPORTED'],
    ['POST', '/conversations/:chat/history-sync', undefined, 'HISTORY_PROVIDER_UNSUPPORTED'],
    ['GET', '/accounts/:id/history-sync', undefined, undefined],
    ['POST', '/accounts/:id/history-sync/cancel', undefined, undefined],
    ['GET', '/accounts/:id/avatar?jid=x', undefined, undefined],
  ] as const) {
    const to = (id: string, chat: string) => path.replace(':id', id).replace(':chat', chat);
    const foreign = await ben.ask(method, to(linked.id, linkedChat.id), body);
    expect([path, foreign.status]).toEqual([path, 404]);
    const unsupported = await anna.ask(method, to(meta.id, metaChat.id), body);
    if (code) expect([path, unsupported.body.code]).toEqual([path, code]);
    const isAllowed = !code || path.endsWith('pause-login');
    const official = await strict.ask(method, to(linked.id, linkedChat.id), body);
    if (!isAllowed) expect([path, official.body.code]).toEqual([path, 'UNOFFICIAL_PROVIDER_DISABLED']);
  }
  expect(await anna.ask('POST', `/accounts/${linked.id}/pairing-code`, { ...phone, more: 1 })).toMatchObject({
    status: 400,
    body: { code: 'INVALID_REQUEST' },
  });
  expect(await anna.ask('POST', `/accounts/${linked.id}/history-sync`)).toMatchObject({
    status: 409,
    body: { code: 'HISTORY_ACCOUNT_OFFLINE' },
  });
  expect(await anna.ask('POST', `/accounts/${linked.id}/refresh-login`)).toMatchObject({
    status: 409,
    body: { code: 'RISK_NOT_ACCEPTED' },
  });
  expect(await anna.ask('GET', '/history-tasks')).toMatchObject({
    status: 200,
    body: {
      scope: [linked.id, meta.id].sort().join(':'),
      accounts: [{ id: linked.id, provider: 'whatsapp_web', sync: null }, { id: meta.id }],
      imports: [],
    },
  });
  expect((await ben.ask('GET', '/history-tasks')).body).toEqual({ scope: '', accounts: [], imports: [] });
});
