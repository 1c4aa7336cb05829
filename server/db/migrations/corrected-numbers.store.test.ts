import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import type { CustomerRow } from '../../../shared/crm/crm-customer.ts';
import type { Contact } from '../../../shared/types.ts';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { buildContact, randomPhone } from '../../../test/builders/contacts.ts';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { buildMessage } from '../../../test/builders/messages.ts';
import { serveRoutes } from '../../../test/builders/route-server.ts';
import { serverRoutes } from '../../../test/builders/server-routes.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { conversationLists } from '../conversations/conversation-lists.ts';
import { Repository } from '../repository.ts';
import { correctedNumbers } from './versions/56-corrected-numbers.ts';

const database = await testDatabase();
const repository = new Repository(database);
const { routes } = await serverRoutes(database);

/** As older programs did it: the contact got another customer, and left behind what had happened. */
async function correct({ id }: Contact, phone: string): Promise<void> {
  await database.query('UPDATE contacts SET phone = $2, customer_id = NULL WHERE id = $1', [id, phone]);
  await repository.syncCustomerIdentity(id);
}

const upgrade = () => database.transaction((transaction) => correctedNumbers.apply(transaction));

async function start() {
  const owner = randomUUID();
  const { ask } = await serveRoutes(routes, owner);
  const account = async () => (await buildAccount(database, { ownerUserId: owner, provider: 'demo' })).id;
  /** Somebody who has written, of whom something was noted, and who is in the CRM list. */
  const add = async (accountId: string, displayName: string, phone = randomPhone()) => {
    const contact = await buildContact(database, { accountId, displayName, phone });
    const chat = await buildConversation(database, contact);
    await buildMessage(database, chat, { direction: 'outbound', providerMessageId: randomUUID() });
    const note = { customerId: contact.customerId, accountId, kind: 'call', result: `of ${displayName}` };
    await ask('POST', '/crm/followup-events', { ...note, occurredAt: new Date().toISOString() });
    await buildMessage(database, chat);
    await ask('POST', `/contacts/${contact.id}/crm-create`);
    return { ...contact, chat };
  };
  /** Each customer with what is noted there and whether they wait, and the CRM list. */
  const shown = async () => {
    const { items }: { items: CustomerRow[] } = (await ask('GET', '/crm/customers?view=all')).body;
    const customers = items.map(async ({ id, name, phone, waitingConversations }) => {
      const { body: events } = await ask('GET', `/crm/customers/${id}/events`);
      const noted = events.flatMap(({ result }: { result: string | null }) => result ?? []).sort();
      return [phone, [name, waitingConversations.length, ...noted].join(' ')];
    });
    const { body: listed } = await ask('GET', '/crm/contacts');
    return {
      customers: Object.fromEntries(await Promise.all(customers)),
      listed: Object.fromEntries(listed.map(({ name, phone }: Record<string, string>) => [phone, name])),
    };
  };
  return { owner, account, add, shown };
}

test('what happened with somebody whose number was corrected, and the CRM entry, follow to the new one', async () => {
  const { owner, account, add, shown } = await start();
  const [accountId, second] = [await account(), await account()];
  const present = randomPhone();
  const [maria, ben] = [await add(accountId, 'Maria'), await add(accountId, 'Ben')];
  const [olga, ivan] = [await add(accountId, 'Olga'), await add(accountId, 'Ivan')];
  const olgaThere = await add(second, 'Olga', olga.phone);
  const stranger = await start();
  await stranger.add(await stranger.account(), 'Somebody', ivan.phone);
  const elsewhere = await stranger.shown();

  await correct(maria, present);
  // Who had no chat any more, and who got the number of another one.
  await conversationLists.changeConversationList(database, owner, ivan.chat.id, 'hide');
  await conversationLists.removeConversationRecord(database, owner, ivan.chat.id);
  const ivansPresent = randomPhone();
  await correct(ivan, ivansPresent);
  await correct(ben, maria.phone);
  const olgasPresent = randomPhone();
  await correct(olga, olgasPresent);
  expect(await shown()).toMatchObject({
    customers: { [present]: 'Maria 1', [maria.phone]: 'Ben 1 of Maria' },
    listed: { [maria.phone]: 'Maria', [ben.phone]: 'Ben' },
  });

  await upgrade();
  const upgraded = {
    customers: {
      [present]: 'Maria 1 of Maria',
      [maria.phone]: 'Ben 1 of Ben',
      // Nobody waits in a chat that was deleted.
      [ivansPresent]: 'Ivan 0 of Ivan',
      // On the other account her number is still the old one.
      [olgasPresent]: 'Olga 1 of Olga',
      [olgaThere.phone]: 'Olga 1 of Olga',
    },
    listed: {
      [present]: 'Maria',
      [maria.phone]: 'Ben',
      [ivansPresent]: 'Ivan',
      [olgaThere.phone]: 'Olga',
    },
  };
  expect(await shown()).toEqual(upgraded);
  expect(await stranger.shown()).toEqual(elsewhere);
  await upgrade();
  expect(await shown()).toEqual(upgraded);
});
