import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { buildAccount } from '../../test/builders/accounts.ts';
import { buildOpenChat, textFor } from '../../test/builders/send-queue.ts';
import { testDatabase } from '../../test/engines/test-database.ts';
import { ChannelStandIn } from '../../test/stand-ins/channel.ts';
import { Repository } from '../db/repository.ts';
import { ProviderManager } from './provider-manager.ts';

const database = await testDatabase();
const repository = new Repository(database);

function startChannels(settings: { demoProviderEnabled?: boolean; officialOnly?: boolean } = {}) {
  const channel = new ChannelStandIn({ repository, publish: () => {} });
  const channels = new ProviderManager({
    repository,
    providers: { demo: channel, whatsapp_web: channel, meta: channel },
    demoProviderEnabled: true,
    officialOnly: false,
    ...settings,
  });
  const silenced: string[] = [];
  const allowed = new Set<string>();
  channels.setReception({
    receptionGuard: async () => () => {},
    manualIntent: async (_accountId, conversationId) => {
      silenced.push(conversationId);
    },
    legacyAllowed: async (accountId) => allowed.has(accountId),
  });
  return { channels, silenced, allowed };
}

test.each([
  ['demo', { demoProviderEnabled: false }, 'DEMO_PROVIDER_DISABLED'],
  ['whatsapp_web', { officialOnly: true }, 'UNOFFICIAL_PROVIDER_DISABLED'],
] as const)('a switched-off %s channel can only be logged out', async (provider, settings, code) => {
  const { channels, silenced } = startChannels(settings);
  const { id } = await buildAccount(database, { provider });
  const chat = await buildOpenChat(database, id);
  const refusal = { code, httpStatus: 403 };
  await expect(channels.connect(id)).rejects.toMatchObject(refusal);
  await expect(channels.syncContacts(id)).rejects.toMatchObject(refusal);
  await expect(channels.resolveContactAddress(id, '+4915112345678')).rejects.toMatchObject(refusal);
  await expect(channels.sendMessage(textFor(chat))).rejects.toMatchObject(refusal);
  expect(silenced).toEqual([chat.id]);
  await channels.disconnect(id);
  expect(await repository.accountOfAnyOwner(id)).toMatchObject({ status: 'logged_out' });
});

test('a channel refuses what it cannot do', async () => {
  const { channels } = startChannels();
  const chat = await buildOpenChat(database);
  const { body: _, ...target } = textFor(chat);
  const template = { ...target, templateName: 'welcome', languageCode: 'en', bodyParameters: [] };
  const refusal = { httpStatus: 409 };
  await expect(channels.sendTemplateMessage(template)).rejects.toMatchObject({
    ...refusal,
    code: 'TEMPLATE_PROVIDER_UNSUPPORTED',
  });
  await expect(channels.revokeMessage(chat.accountId, randomUUID())).rejects.toMatchObject({
    ...refusal,
    code: 'REVOKE_PROVIDER_UNSUPPORTED',
  });
  await expect(channels.connect(randomUUID())).rejects.toMatchObject({ code: 'ACCOUNT_NOT_FOUND' });
});

test('an old automatic reply leaves only where it is allowed, or as a person confirmed it', async () => {
  const { channels, silenced, allowed } = startChannels();
  const chat = await buildOpenChat(database);
  const { accountId, id: conversationId } = chat;
  const owner = (await repository.accountOfAnyOwner(accountId))?.ownerUserId ?? '';
  const draft = await repository.createAutoChatDraft({
    ownerUserId: owner,
    accountId,
    conversationId,
    inboundMessageId: randomUUID(),
    inboundBody: 'Price?',
    body: 'USD 5',
    status: 'pending',
    mode: 'draft',
    confidence: 1,
    reason: '',
    engine: 'rules',
    model: null,
    profileId: null,
    runDate: '2026-01-01',
  });
  const reply = textFor(chat, draft.body, `autochat-${draft.id}`);
  const confirmed = { ...reply, manualDraftId: draft.id };
  const cancelled = { code: 'RECEPTION_CANCELLED', httpStatus: 409 };

  await expect(channels.sendMessage(reply)).rejects.toMatchObject({ code: 'RECEPTION_EXCLUSIVE' });
  await expect(channels.sendMessage({ ...confirmed, body: 'USD 4' })).rejects.toMatchObject(cancelled);
  await expect(channels.sendMessage(textFor(chat, '', 'autochat-none'))).rejects.toMatchObject(cancelled);
  await expect(channels.sendMessage(textFor(chat, '', 'reception-none'))).rejects.toMatchObject(cancelled);
  expect(silenced).toEqual([]);
  allowed.add(accountId);
  const sent = await channels.sendMessage(reply);
  expect(silenced).toEqual([]);
  allowed.clear();
  expect((await channels.sendMessage(confirmed)).id).toBe(sent.id);
  expect(silenced).toEqual([conversationId]);
});
