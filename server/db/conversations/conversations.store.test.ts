import { expect, test } from 'vitest';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { buildContact, randomPhone } from '../../../test/builders/contacts.ts';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { buildMessage } from '../../../test/builders/messages.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { upsert } from '../engine/conditional-writes.ts';
import { ensureImportedContact } from '../history/history-import-rows.ts';
import { Repository } from '../repository.ts';

const database = await testDatabase();
const repository = new Repository(database);
const at = (minute: number) => `2024-05-01T08:0${minute}:00.000Z`;

async function ownerOf(accountId: string): Promise<string> {
  return (await repository.accountOfAnyOwner(accountId))?.ownerUserId ?? '';
}

test('the list shows where each chat stands, newest first', async () => {
  const contact = await buildContact(database, { displayName: 'Maria' });
  const { accountId } = contact;
  const owner = await ownerOf(accountId);
  const chat = await buildConversation(database, contact);
  const quiet = await buildConversation(database, await buildContact(database, { accountId }));
  const older = await buildConversation(database, await buildContact(database, { accountId }));
  const answer = { direction: 'outbound', status: 'sent' } as const;
  await buildMessage(database, older, { ...answer, body: 'Hello', occurredAt: at(0) });
  await buildMessage(database, older, { body: '', messageType: 'image', occurredAt: at(1) });
  await buildMessage(database, chat, { body: 'Price?', occurredAt: at(1) });
  await buildMessage(database, chat, { ...answer, body: '10 USD', occurredAt: at(2) });
  const revoked = await buildMessage(database, chat, { ...answer, occurredAt: at(3) });
  await repository.markMessageRevoked(revoked.id);

  const list = await repository.listConversations(owner, accountId);
  expect(list.map(({ id }) => id)).toEqual([chat.id, older.id, quiet.id]);
  expect(list[0]).toMatchObject({
    contactName: 'Maria',
    unreadCount: 1,
    lastMessage: '你撤回了一条消息',
    lastMessageAt: at(3),
    lastDirection: 'outbound',
    lastInboundAt: at(1),
    lastOutboundMessage: '10 USD',
  });
  expect(list[1]).toMatchObject({
    lastMessage: '[图片]',
    lastDirection: 'inbound',
    lastInboundAt: at(1),
    lastOutboundMessage: 'Hello',
  });
  expect(list[2]).toMatchObject({ lastMessage: null, lastMessageAt: null, lastDirection: null });
  expect(await repository.listConversations('stranger', null)).toEqual([]);
  expect(await repository.getConversation('stranger', chat.id)).toBeNull();
});

test('each view shows its chats', async () => {
  const { id, accountId, contactId } = await buildConversation(database);
  const owner = await ownerOf(accountId);
  const views = async () => {
    const shown = [];
    for (const view of ['active', 'archived', 'removed'] as const) {
      if ((await repository.listConversations(owner, accountId, view)).length > 0) shown.push(view);
    }
    expect(await repository.listConversations(owner, accountId, 'all')).toHaveLength(1);
    return shown.join();
  };
  for (const [action, view] of [
    ['archive', 'archived'],
    ['hide', 'removed'],
    ['unarchive', 'removed'],
    ['archive', 'removed'],
    ['restore', 'active'],
    ['hide', 'removed'],
  ] as const) {
    await repository.changeConversationList(owner, id, action);
    expect(`${action}: ${await views()}`).toBe(`${action}: ${view}`);
  }
  expect(await repository.changeConversationList('stranger', id, 'restore')).toBeNull();
  expect(await views()).toBe('removed');
  await repository.ensureConversationForContact(contactId);
  expect(await views()).toBe('active');
  await expect(repository.ensureConversationForContact('nobody')).rejects.toThrow('Contact not found');
});

test('a removed chat comes back with its id and its messages', async () => {
  const contact = await buildContact(database);
  const owner = await ownerOf(contact.accountId);
  const chat = await buildConversation(database, contact);
  const message = await buildMessage(database, chat, { occurredAt: at(4) });
  await buildMessage(database, chat, { occurredAt: at(1), historical: true });
  expect(await repository.removeConversationRecord(owner, chat.id)).toBe(false);

  for (let time = 1; time <= 2; time++) {
    await repository.changeConversationList(owner, chat.id, 'hide');
    expect(await repository.removeConversationRecord('stranger', chat.id)).toBe(false);
    expect(await repository.removeConversationRecord(owner, chat.id)).toBe(true);
    expect(await repository.conversationOfAnyOwner(chat.id)).toBeNull();
    expect(await repository.getMessage(owner, message.id)).toEqual(message);
    // What comes in just now is refused until the chat is back; what is known already is not.
    await expect(buildMessage(database, chat)).rejects.toThrow('Message could not be claimed idempotently');
    const { providerMessageId } = message;
    expect(await buildMessage(database, chat, { providerMessageId })).toEqual(message);

    // As when several of its messages arrive at once.
    const returned = await Promise.all(
      Array.from({ length: 10 }, () => buildConversation(database, contact)),
    );
    expect(new Set(returned.map(({ id }) => id))).toEqual(new Set([chat.id]));
    expect(returned[0]).toMatchObject({ unreadCount: 0, hiddenAt: null, lastMessageAt: at(4) });
    expect(await repository.listMessages(owner, chat.id)).toHaveLength(2);
  }
  const next = await buildMessage(database, chat);
  await repository.markConversationRead(owner, chat.id, [next.id]);
  expect(await repository.conversationOfAnyOwner(chat.id)).toMatchObject({ unreadCount: 0 });
});

test('what older programs left of a removed chat keeps nobody out, and hides no other chat', async () => {
  const { accountId, id: contactId, providerContactId } = await buildContact(database);
  const owner = await ownerOf(accountId);
  const open = (providerConversationId: string) =>
    repository.upsertConversation({ accountId, contactId, providerConversationId });
  const chat = await open(providerContactId);
  /** They kept the address of a chat that had come back, and went on at another one. */
  const leave = (provider_conversation_id: string) => {
    const link = { id: chat.id, account_id: accountId, contact_id: contactId, provider_conversation_id };
    return upsert(database, 'conversation_history_links', link, ['id'], ['provider_conversation_id']);
  };
  const earlier = `${randomPhone().slice(1)}@s.whatsapp.net`;
  await leave(earlier);
  const other = await open(earlier);
  expect(other.id).not.toBe(chat.id);

  await leave(earlier);
  for (const { id } of [other, chat]) {
    await repository.changeConversationList(owner, id, 'hide');
    expect(await repository.removeConversationRecord(owner, id)).toBe(true);
  }
  expect((await open(earlier)).id).toBe(other.id);
  expect((await open(providerContactId)).id).toBe(chat.id);
});

test('a chat from an export comes back as one', async () => {
  const { id: accountId, ownerUserId } = await buildAccount(database);
  const source = { accountId, providerContactId: 'imported-file:1', name: 'Maria' };
  const contact = await ensureImportedContact(database, source);
  const { id } = await repository.upsertConversation({
    accountId,
    contactId: contact.id,
    providerConversationId: source.providerContactId,
    imported: true,
  });
  await repository.changeConversationList(ownerUserId ?? '', id, 'hide');
  expect(await repository.removeConversationRecord(ownerUserId ?? '', id)).toBe(true);
  expect(await repository.ensureConversationForContact(contact.id)).toMatchObject({ id, imported: true });
});

test('a read mark counts again what is left to read', async () => {
  const chat = await buildConversation(database);
  const owner = await ownerOf(chat.accountId);
  const unread = async () => (await repository.conversationOfAnyOwner(chat.id))?.unreadCount;
  const ids = [];
  for (let count = 0; count < 3; count++) ids.push((await buildMessage(database, chat)).id);
  const elsewhere = await buildMessage(database, await buildConversation(database));

  await repository.changeConversationList(owner, chat.id, 'unread');
  expect(await unread()).toBe(3);
  await repository.markConversationRead(owner, chat.id, []);
  await repository.markConversationRead('stranger', chat.id, ids);
  await repository.markConversationRead(owner, chat.id, [elsewhere.id]);
  expect(await unread()).toBe(3);
  const others = Array.from({ length: 198 }, (_, index) => `other ${index}`);
  const [first = '', second = '', third = ''] = ids;
  await repository.markConversationRead(owner, chat.id, [first, first, second, ...others, third]);
  expect(await unread()).toBe(1);
  await repository.markConversationRead(owner, chat.id, ids);
  expect(await unread()).toBe(0);
  await repository.changeConversationList(owner, chat.id, 'unread');
  expect(await unread()).toBe(1);
  expect((await repository.conversationOfAnyOwner(elsewhere.conversationId))?.unreadCount).toBe(1);
});

test('what arrives while the user reads stays unread', async () => {
  const chat = await buildConversation(database);
  const owner = await ownerOf(chat.accountId);
  for (let round = 1; round <= 20; round++) {
    const { id } = await buildMessage(database, chat);
    const arrivals = [1, 2, 3].map(() => buildMessage(database, chat));
    await Promise.all([...arrivals, repository.markConversationRead(owner, chat.id, [id])]);
    expect(await repository.conversationOfAnyOwner(chat.id)).toMatchObject({ unreadCount: 3 * round });
  }
});
