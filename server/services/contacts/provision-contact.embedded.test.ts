import { randomInt } from 'node:crypto';
import { expect, test } from 'vitest';
import { buildContact, randomPhone } from '../../../test/builders/contacts.ts';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { soon, startWhatsApp } from '../../../test/builders/linked-whatsapp.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { notConnected } from '../../providers/send-once.ts';
import { openContactChat, type ProvisionNeeds } from './provision-contact.ts';

const database = await testDatabase();
const whatsApp = await startWhatsApp(database);
const { repository, server } = whatsApp;
const channel = whatsApp.start();
const { whatsAppWeb } = channel;
const { id: accountId, provider: source } = await whatsApp.link(channel);

/** A customer whom people dial with one digit more than WhatsApp knows. */
function brazilian() {
  const rest = randomInt(1e6, 1e7);
  server.addPhone(`55118${rest}`, `111222${rest}`);
  return { dialled: `+551198${rest}`, known: `+55118${rest}`, address: `55118${rest}@s.whatsapp.net` };
}

const enter = (phone: string) => repository.upsertContact({ accountId, phone, source, origin: 'manual' });

async function open(id: string, channels: ProvisionNeeds['channels'] = whatsAppWeb) {
  const contact = await repository.contactOfAnyOwner(id);
  if (!contact) throw new Error('No such contact');
  return openContactChat({ repository, whatsAppWeb, channels, publish: () => {} }, contact);
}

const send = (conversationId: string, clientMessageId = conversationId) =>
  whatsAppWeb.sendMessage({ accountId, conversationId, clientMessageId, body: 'Hello' });

test('the first chat with a number that was typed begins at the address by which WhatsApp knows it', async () => {
  const { dialled, known, address } = brazilian();
  const { id: contactId } = await enter(dialled);
  const chat = await open(contactId);
  expect(chat).toMatchObject({ contactId, providerConversationId: address, contactPhone: known });
  expect(await repository.contactOfAnyOwner(contactId)).toMatchObject({
    phone: dialled,
    providerContactId: address,
  });
  expect(await send(chat.id)).toMatchObject({ status: 'accepted' });
});

test('a customer who only takes calls has a chat for what is noted of them, in which nothing can be sent', async () => {
  const { id } = await open((await enter(randomPhone())).id);
  await expect(send(id)).rejects.toMatchObject({ code: 'WHATSAPP_NUMBER_UNKNOWN', httpStatus: 422 });
});

test('a chat that was begun while the account was offline reaches the customer once it is online', async () => {
  const { dialled, known } = brazilian();
  const { id: contactId } = await enter(dialled);
  const offline = { resolveContactAddress: () => Promise.reject(notConnected()) };
  const { id } = await open(contactId, offline);
  const count = server.received.length;
  await send(id);
  await soon(() => server.received.length).toBe(count + 1);
  await soon(() => repository.conversationOfAnyOwner(id)).toMatchObject({ contactId, contactPhone: known });
});

test.each(['has no chat yet', 'has written', 'has written in a chat that came to the other contact'])(
  'a customer who was stored in both forms in earlier times and %s is written to in one chat',
  async (what) => {
    const { dialled, known } = brazilian();
    const customer = await buildContact(database, { accountId, phone: known });
    const typed = await buildContact(database, { accountId, origin: 'manual' });
    await database.query('UPDATE contacts SET phone = $2, provider_contact_id = $3 WHERE id = $1', [
      typed.id,
      dialled,
      `${dialled.slice(1)}@s.whatsapp.net`,
    ]);
    const before = what === 'has no chat yet' ? undefined : await buildConversation(database, customer);
    if (before && what.endsWith('other contact')) {
      await database.query('UPDATE conversations SET contact_id = $2 WHERE id = $1', [before.id, typed.id]);
      expect(await send(before.id)).toMatchObject({ status: 'accepted' });
    }
    const chat = await open(typed.id);
    if (before) expect(chat.id).toBe(before.id);
    expect(await send(chat.id, 'opened')).toMatchObject({ status: 'accepted' });
    expect((await open(customer.id)).id).toBe(chat.id);
  },
);

test('what is written in a chat from earlier times with a number as people dial it reaches the customer', async () => {
  const { dialled } = brazilian();
  const typed = await buildContact(database, { accountId, phone: dialled, origin: 'manual' });
  const { id } = await buildConversation(database, typed);
  const count = server.received.length;
  await send(id);
  await soon(() => server.received.length).toBe(count + 1);
});
