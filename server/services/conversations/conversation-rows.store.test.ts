import { expect, test } from 'vitest';
import { buildContact } from '../../../test/builders/contacts.ts';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { buildMessage } from '../../../test/builders/messages.ts';
import { serveRoutes } from '../../../test/builders/route-server.ts';
import { serverRoutes } from '../../../test/builders/server-routes.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { ConversationRows } from './conversation-rows.ts';

const database = await testDatabase();

test('pages learn how a conversation stands in the list, but not for each message of its history', async () => {
  const { repository, publish, hub, routes, events } = await serverRoutes(database);
  const chat = await buildConversation(database);
  const { accountId } = chat;
  const { ownerUserId } = (await repository.accountOfAnyOwner(accountId)) ?? {};
  const earlier = await buildConversation(database, await buildContact(database, { accountId }));
  const rows = () => events.filter(([type]) => type.startsWith('conversation.')).map(([, , data]) => data);
  hub.events.on('plugin:event', new ConversationRows({ repository, publish }).hear);

  const fromPhone = await buildMessage(database, earlier, { direction: 'outbound', historical: true });
  publish('message.accepted', accountId, fromPhone);
  const message = await buildMessage(database, chat, { body: 'Price?' });
  publish('message.received', accountId, message);
  publish('message.live', accountId, message);
  await expect.poll(rows).toMatchObject([{ id: chat.id, lastMessage: 'Price?', unreadCount: 1 }]);

  const { ask } = await serveRoutes(routes, ownerUserId ?? '');
  const see = () => ask('POST', `/conversations/${chat.id}/read`, { messageIds: [message.id] });
  await see();
  await see();
  expect(rows().slice(1)).toMatchObject([{ id: chat.id, unreadCount: 0 }]);
});
