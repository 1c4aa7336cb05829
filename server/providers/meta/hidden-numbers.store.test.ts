import { randomInt } from 'node:crypto';
import { expect, test } from 'vitest';
import { randomPhone } from '../../../test/builders/contacts.ts';
import { serve } from '../../../test/builders/loopback-server.ts';
import { buildMetaChat, startMeta, webhookServer } from '../../../test/builders/meta-channel.ts';
import { textFor } from '../../../test/builders/send-queue.ts';
import { storedChats } from '../../../test/builders/stored-chats.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';

const database = await testDatabase();

async function start() {
  const started = await startMeta(database);
  const { graph, meta, app, accountId, repository, owner } = started;
  await meta.connect(accountId);
  await repository.updateTranslationPreference({ crmAutoCreate: true }, owner);
  const url = (await serve(webhookServer(meta))) + app.webhookPath;
  const deliver = async (value: object) => {
    expect(await graph.deliver(url, graph.report(value))).toMatchObject({ status: 200 });
  };
  const userId = `ES.${randomInt(1e9, 1e10)}`;
  /** Who hides the number is named by the id alone. */
  const write = (phone?: string, given = { userId, name: 'María' }) => {
    const [number, id] = [phone?.slice(1), given.userId];
    return deliver({
      contacts: [{ wa_id: number, user_id: id, profile: { name: given.name } }],
      messages: [
        {
          id: `wamid.${randomInt(1e12)}`,
          from: number,
          from_user_id: id,
          timestamp: String(Math.floor(Date.now() / 1000)),
          type: 'text',
          text: { body: 'Hola' },
        },
      ],
    });
  };
  const chats = () => storedChats(repository, accountId);
  const contacts = () => repository.contactsOfAnyOwner(accountId);
  const chat = async () => {
    const [only, ...others] = await chats();
    expect(others).toEqual([]);
    if (!only) throw new Error('No chat');
    return only;
  };
  const pending = async () => {
    const { rows } = await database.query(
      `SELECT p.raw_phone, p.reason FROM customer_identity_pending p JOIN contacts c ON c.id = p.contact_id
       WHERE c.account_id = $1`,
      [accountId],
    );
    return rows;
  };
  const happened = async (customerId: string | null | undefined) => {
    const { rows } = await database.query<{ kind: string }>(
      'SELECT kind FROM followup_events WHERE customer_id = $1 ORDER BY kind',
      [customerId],
    );
    return rows.map(({ kind }) => kind);
  };
  return { ...started, deliver, userId, write, chats, contacts, chat, pending, happened };
}

test('who hides their number is read, answered, and somebody else than the next one who does', async () => {
  const { graph, meta, userId, write, chats, contacts, chat, pending } = await start();
  await write();
  await write('');
  expect(await chat()).toMatchObject({ contactName: 'María', contactPhone: '', unreadCount: 2 });
  expect(await pending()).toEqual([{ raw_phone: null, reason: '号码缺失' }]);
  expect(await meta.sendMessage(textFor(await chat()))).toMatchObject({ status: 'accepted' });
  expect(graph.delivered).toMatchObject([{ recipient: userId, recipient_type: 'individual' }]);

  await write(undefined, { userId: 'BR.ENT.1', name: 'María' });
  expect(await chats()).toHaveLength(2);
  expect(await contacts()).toHaveLength(2);
});

test('the number that Meta tells later comes to the same contact, with all that has happened', async () => {
  const { graph, meta, write, contacts, chat, pending, happened } = await start();
  await write();
  const { id, contactId } = await chat();
  await meta.sendMessage(textFor(await chat()));
  const phone = randomPhone();
  await write(phone);
  expect(await chat()).toMatchObject({ id, contactId, contactPhone: phone, unreadCount: 2 });
  const [contact] = await contacts();
  expect(contact).toMatchObject({ id: contactId, phone, crmContactId: expect.any(String) });
  expect(await pending()).toEqual([]);
  expect(await happened(contact?.customerId)).toEqual(['message_in', 'message_in', 'message_out']);
  await meta.sendMessage(textFor(await chat()));
  expect(graph.delivered.at(-1)).toMatchObject({ to: phone.slice(1) });

  // Hidden again, they are still the same.
  await write();
  expect(await chat()).toMatchObject({ id, unreadCount: 3 });
});

test('a number that the user enters leaves the chat where it is, until Meta confirms it', async () => {
  const { graph, meta, owner, repository, userId, write, chat, contacts, happened } = await start();
  await write();
  const { id, contactId } = await chat();
  const phone = randomPhone();
  const contact = await repository.updateContactDetails(owner, contactId, { phone, company: 'Acme' });
  expect(await happened(contact?.customerId)).toEqual(['message_in']);
  expect(await repository.ensureConversationForContact(contactId)).toMatchObject({ id, contactPhone: phone });
  await write();
  await meta.sendMessage(textFor(await chat()));
  expect(graph.delivered).toMatchObject([{ recipient: userId }]);
  await write(phone);
  expect(await chat()).toMatchObject({ id, unreadCount: 3, providerConversationId: phone.slice(1) });
  expect(await contacts()).toHaveLength(1);
});

test('two contacts that turn out to be one person become one, with what was noted of both', async () => {
  const { accountId, owner, repository, write, chats, contacts } = await start();
  await write();
  const [hidden] = await contacts();
  await repository.updateContactAlias(owner, hidden?.id ?? '', 'María, Sevilla');
  const phone = randomPhone();
  const known = await buildMetaChat(database, accountId, phone);
  await write(phone);
  expect(await contacts()).toMatchObject([{ id: known.contactId, phone, alias: 'María, Sevilla' }]);
  expect((await chats()).map(({ contactId, unreadCount }) => [contactId, unreadCount])).toEqual([
    [known.contactId, 1],
    [known.contactId, 1],
  ]);
  await write();
  expect(await repository.conversationOfAnyOwner(known.id)).toMatchObject({ unreadCount: 2 });
});

test('who was only written to by number is known when they answer without it', async () => {
  const { accountId, deliver, userId, write, chat } = await start();
  const phone = randomPhone();
  const { id } = await buildMetaChat(database, accountId, phone);
  const statuses = [{ id: 'sent', status: 'sent', recipient_id: phone.slice(1), recipient_user_id: userId }];
  await deliver({ statuses });
  await write();
  expect(await chat()).toMatchObject({ id, unreadCount: 1 });
});

test('who gets another id stays who they are', async () => {
  const { deliver, userId, write, chat } = await start();
  await write();
  const { id } = await chat();
  const system = { type: 'user_changed_user_id', previous_user_id: userId, user_id: 'ES.2' };
  await deliver({ messages: [{ id: 'changed', type: 'system', system }] });
  await write(undefined, { userId: 'ES.2', name: 'María' });
  expect(await chat()).toMatchObject({ id, unreadCount: 2 });
});
