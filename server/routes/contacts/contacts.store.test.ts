/*
 * Checks adding, changing, importing and deleting contacts through the routes, with a real store
 * behind them. `start` gives each test its own owner, account and server core on the one shared
 * database, so phones are random and events belong to a single test. The tests follow one contact
 * through several requests and check that ids stay the same while names, numbers and list state
 * change.
 */
import { expect, test } from 'vitest';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { buildContact, randomPhone } from '../../../test/builders/contacts.ts';
import { buildMessage } from '../../../test/builders/messages.ts';
import { serveRoutes } from '../../../test/builders/route-server.ts';
import { serverRoutes } from '../../../test/builders/server-routes.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';

const database = await testDatabase();

/** An owner with a demo account, which knows an address for every phone. */
async function start(ownerUserId: string) {
  // A new core for each call, so `events` and `queue` hold only what this test caused.
  const core = await serverRoutes(database);
  // The account is built but not connected, so a message sent through the queue stays there
  // waiting.
  const { id: accountId } = await buildAccount(database, { ownerUserId, provider: 'demo' });
  return { ...core, accountId, ...(await serveRoutes(core.routes, ownerUserId)) };
}

test('a conversation that was deleted comes back under its old id, with its messages', async () => {
  const { ask, accountId, queue } = await start('anna');
  const buyer = { accountId, displayName: 'Maria', phone: randomPhone() };
  const { contact, conversation } = (await ask('POST', '/contacts', buyer)).body;
  const chat = `/conversations/${conversation.id}`;
  const message = await buildMessage(database, conversation);

  // Returns only the error code. It is asked again after each step, as one obstacle to the
  // deletion gives way to the next.
  const refusal = async () => (await ask('DELETE', chat)).body.code;
  expect(await refusal()).toBe('CONVERSATION_NOT_REMOVED');
  await ask('PATCH', `${chat}/list`, { action: 'hide' });
  const command = { accountId, conversationId: conversation.id, clientMessageId: 'message-1', body: 'Hi' };
  // The `catch` is attached at once, as the send is rejected later, while the test awaits
  // something else. It turns the rejection into its code.
  const waiting = queue.send({ kind: 'text', command }).catch(({ code }) => code);
  await expect.poll(() => queue.hasPendingSend(conversation.id)).toBe(true);
  expect(await refusal()).toBe('CONVERSATION_SEND_PENDING');
  // Forgetting the account rejects its waiting sends, which clears the queue but leaves the
  // conversation in place.
  await queue.forgetAccount(accountId);
  expect(await waiting).toBe('ACCOUNT_REMOVED');
  // An outbound message with status `unknown` blocks the deletion just as a waiting one does, even
  // though the queue is empty.
  const { id: doubtful } = await buildMessage(database, conversation, {
    direction: 'outbound',
    status: 'unknown',
  });
  expect(await refusal()).toBe('CONVERSATION_SEND_PENDING');
  // As after a document that was verified not to have arrived.
  await database.query(`UPDATE messages SET status = 'queued' WHERE id = $1`, [doubtful]);
  expect(await ask('DELETE', chat)).toMatchObject({ status: 204 });
  // Even the widest view no longer lists the conversation, although its record is kept: opening
  // the chat below brings back the same id and the earlier message.
  expect(await ask('GET', '/conversations?view=all')).toMatchObject({ body: [] });

  expect(await ask('POST', `/contacts/${contact.id}/conversation`)).toMatchObject({
    status: 201,
    body: { id: conversation.id, hiddenAt: null },
  });
  expect((await ask('GET', `${chat}/messages`)).body[0]).toMatchObject({ id: message.id });
});

test('a number is one contact, however often it is added', async () => {
  const { ask, accountId, events } = await start('ben');
  const phone = randomPhone();
  const add = (displayName: string, createCrmContact = false) =>
    ask('POST', '/contacts', { accountId, displayName, phone, createCrmContact });
  const first = await add('Maria', true);
  expect(first.body).toMatchObject({
    contact: { displayName: 'Maria', origin: 'manual', crmContactId: first.body.crmContact.id },
    crmContact: { phone, name: 'Maria' },
  });
  // The order matters: the CRM contact is created first, so the contact can already carry its id
  // when it is published.
  expect(events.map(([type]) => type)).toEqual([
    'crm.contact.created',
    'contact.upserted',
    'conversation.upserted',
  ]);

  // Archived on purpose before the second add, which has to bring the chat back with `archivedAt:
  // null`.
  await ask('PATCH', `/conversations/${first.body.conversation.id}/list`, { action: 'archive' });
  // The same phone finds the same contact and only renames it. `crmContact` is null because the
  // contact already has one from the first add, and the status is 201 all the same.
  expect(await add('Maria K.', true)).toMatchObject({
    status: 201,
    body: {
      contact: { id: first.body.contact.id, displayName: 'Maria K.' },
      conversation: { id: first.body.conversation.id, archivedAt: null },
      crmContact: null,
    },
  });
  expect(events.filter(([type]) => type === 'crm.contact.created')).toHaveLength(1);
  expect(await ask('POST', '/contacts', { accountId, displayName: 'X', phone: '030 123' })).toMatchObject({
    status: 400,
    body: { details: { fieldErrors: { phone: ['Phone must use strict E.164 format'] } } },
  });
});

test('a phone belongs to one contact of an account', async () => {
  const { ask, accountId } = await start('cai');
  const taken = await buildContact(database, { accountId });
  const { id } = await buildContact(database, { accountId });
  // The company is trimmed, " Ben Ltd " to "Ben Ltd". The phone is not: a leading space is refused
  // below, as is a field that does not belong to the details.
  const save = (phone: string, rest = {}) =>
    ask('PATCH', `/contacts/${id}/details`, { phone, company: ' Ben Ltd ', ...rest });
  const free = randomPhone();
  expect(await save(free)).toMatchObject({ status: 200, body: { phone: free, company: 'Ben Ltd' } });
  expect(await save(taken.phone)).toMatchObject({ status: 409, body: { code: 'CONTACT_PHONE_EXISTS' } });
  expect(await save(` ${free}`)).toMatchObject({ status: 400 });
  expect(await save(free, { accountId })).toMatchObject({ status: 400 });
});

test('a chat is opened with the number that was typed, not with an earlier one of the contact', async () => {
  const { ask, accountId } = await start('emil');
  const phone = randomPhone();
  const { id } = await buildContact(database, { accountId });
  const opened = async () => (await ask('POST', `/contacts/${id}/conversation`)).body;
  // Creates a conversation for the old number first; without it there would be no earlier chat to
  // confuse with the new one.
  await opened();
  await ask('PATCH', `/contacts/${id}/details`, { phone, company: '' });
  // Adding the changed number finds the existing contact, so the id stays and only the
  // conversation differs.
  const { contact, conversation } = (await ask('POST', '/contacts', { accountId, displayName: 'X', phone }))
    .body;
  expect(contact.id).toBe(id);
  // The address holds the digits without the leading "+", which `slice(1)` takes off.
  expect(conversation.providerConversationId).toContain(phone.slice(1));
  // Opening by contact id must lead to the same chat as adding by phone, not back to the one
  // opened first.
  expect((await opened()).id).toBe(conversation.id);
});

test('takes a customer over from the CRM and links both', async () => {
  const { ask, accountId, events } = await start('dora');
  const externalContact = { id: 'crm-7', name: 'Maria', phone: randomPhone() };
  const imported = await ask('POST', '/crm/contacts/crm-7/import', { accountId, externalContact });
  const { contact, crmContact } = imported.body;
  expect(crmContact).toMatchObject({ source: 'velmora_crm', sourceContactId: 'crm-7', name: 'Maria' });
  expect((await ask('GET', '/contacts')).body).toEqual([contact]);
  expect(contact).toMatchObject({ origin: 'crm_import', crmContactId: crmContact.id });
  // Published exactly once, and in the same form as the response, so the link to the CRM is
  // already in it.
  expect(events.filter(([type]) => type === 'contact.upserted')).toEqual([
    ['contact.upserted', accountId, contact],
  ]);
});
