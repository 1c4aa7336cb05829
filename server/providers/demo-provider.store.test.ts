import { expect, test } from 'vitest';
import { buildAccount } from '../../test/builders/accounts.ts';
import { randomPhone } from '../../test/builders/contacts.ts';
import { buildOpenChat, textFor } from '../../test/builders/send-queue.ts';
import { testDatabase } from '../../test/engines/test-database.ts';
import { Repository } from '../db/repository.ts';
import { DemoProvider } from './demo-provider.ts';

const database = await testDatabase();
const repository = new Repository(database);

function startProvider(features: { translateIncoming?: () => Promise<void> } = {}) {
  const events: string[] = [];
  const inbound: string[] = [];
  const provider = new DemoProvider({
    repository,
    publish: (type) => events.push(type),
    onInbound: ({ body }) => inbound.push(body),
    ...features,
  });
  return { provider, events, inbound };
}

test('a customer writes twice: one contact, one chat, and one entry in the customer list', async () => {
  const translateIncoming = () => Promise.reject(new Error('No model'));
  const { provider, events, inbound } = startProvider({ translateIncoming });
  const { id: accountId, ownerUserId } = await buildAccount(database, { provider: 'demo' });
  await repository.updateTranslationPreference({ crmAutoCreate: true }, ownerUserId);
  await provider.connect(accountId);
  expect(provider.activeConnectionCount()).toBe(1);
  expect(await repository.accountOfAnyOwner(accountId)).toMatchObject({ status: 'connected' });

  events.length = 0;
  const customer = { accountId, displayName: 'Maria', phone: randomPhone() };
  const first = await provider.simulateInbound({ ...customer, body: 'Hola, ¿precio?' });
  const second = await provider.simulateInbound({ ...customer, body: 'Hello?' });
  expect(first).toMatchObject({ status: 'delivered', sourceLanguage: 'es', direction: 'inbound' });
  expect(second.conversationId).toBe(first.conversationId);
  expect(await repository.conversationOfAnyOwner(first.conversationId)).toMatchObject({ unreadCount: 2 });
  const stored = ['contact.upserted', 'conversation.upserted', 'message.received', 'message.live'];
  const failed = 'provider.event.failed';
  expect(events).toEqual([...stored, 'crm.contact.created', failed, ...stored, failed]);
  expect(inbound).toEqual(['Hola, ¿precio?', 'Hello?']);
  expect(await provider.syncContacts(accountId)).toEqual({ count: 1 });
});

test('what is sent is delivered at once, and only once', async () => {
  const { provider, events } = startProvider();
  const chat = await buildOpenChat(database);
  const text = textFor(chat, 'Bonjour, voici le prix');
  const sent = await provider.sendMessage(text);
  expect(sent).toMatchObject({ status: 'delivered', body: text.body, sourceLanguage: 'fr' });
  expect(events).toEqual(['message.accepted', 'message.status.changed']);
  expect(await provider.sendMessage(text)).toEqual(sent);
  expect(events).toHaveLength(2);

  const { body: _, ...target } = textFor(chat);
  const picture = { fileName: 'a.png', mimeType: 'image/png', buffer: Buffer.from('png') };
  const media = await provider.sendMedia({ ...target, ...picture, kind: 'image', caption: ' ' });
  expect(media).toMatchObject({
    body: 'a.png',
    messageType: 'image',
    sourceLanguage: null,
    media: { fileName: 'a.png', mimeType: 'image/png', sizeBytes: 3, available: false },
  });

  const foreign = { ...textFor(await buildOpenChat(database)), accountId: chat.accountId };
  await expect(provider.sendMessage(foreign)).rejects.toThrow('Account and conversation do not match');
  await provider.disconnect(chat.accountId);
  await expect(provider.sendMessage(textFor(chat))).rejects.toThrow('Selected account is not connected');
});

test('only demo accounts have addresses and customers here', async () => {
  const { provider } = startProvider();
  const demo = await buildAccount(database, { provider: 'demo' });
  const real = await buildAccount(database, { provider: 'meta' });
  expect(await provider.resolveContactAddress(demo.id, '+4915112345678')).toBe(
    '4915112345678@s.whatsapp.net',
  );
  expect(await provider.resolveContactAddress(demo.id, '4915112345678')).toBeNull();
  await expect(provider.resolveContactAddress(real.id, '+4915112345678')).rejects.toThrow(
    'Demo account not found',
  );
  const customer = { accountId: real.id, displayName: 'Maria', phone: randomPhone(), body: 'Hello' };
  await expect(provider.simulateInbound(customer)).rejects.toThrow('Demo account not found');
});
