import type { QueryKey } from '@tanstack/react-query';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { RealtimeEvent, RealtimeEventType } from '../../shared/realtime-event.ts';
import type { Contact, Conversation, Message, Translation } from '../../shared/types.ts';
import { takeEvent } from './live-events.ts';
import { queryClient } from './query-client.ts';
import { queries } from './query-table.ts';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  queryClient.clear();
});

const message = (id: string, given: Partial<Message> = {}) =>
  ({ id, conversationId: 'c', occurredAt: id, status: 'delivered', translations: [], ...given }) as Message;
const conversation = (id: string, given: Partial<Conversation> = {}) =>
  ({ id, accountId: 'a', contactId: `of ${id}`, ...given }) as Conversation;
const contact = (id: string, given: Partial<Contact>) =>
  ({ id, accountId: 'a', alias: '', displayName: '', phone: '', ...given }) as Contact;
const translation = (status: Translation['status'], updatedAt: string) =>
  ({ id: 't', messageId: 'm2', status, updatedAt }) as Translation;

async function tell(eventType: RealtimeEventType, data: unknown, accountId = 'a'): Promise<void> {
  takeEvent({ eventId: '', eventType, accountId, occurredAt: '', data } as RealtimeEvent);
  await vi.advanceTimersByTimeAsync(1000);
}

test('a message stands at its time, once, with the latest that is known of it', async () => {
  const { queryKey } = queries.messages('c');
  queryClient.setQueryData(queryKey, [message('m1'), message('m3')]);
  await tell('message.received', message('m2'));
  await tell('message.live', message('m2'));
  await tell('message.received', message('m4', { conversationId: 'of another' }));
  await tell('translation.completed', translation('translated', '2'));
  // Who tells of these has read them a moment before.
  await tell('translation.started', translation('pending', '1'));
  await tell('message.status.changed', message('m2', { status: 'accepted', body: 'new' }));
  expect(queryClient.getQueryData(queryKey)).toMatchObject([
    { id: 'm1' },
    { id: 'm2', status: 'delivered', body: 'new', translations: [{ status: 'translated' }] },
    { id: 'm3' },
  ]);
});

test('the list of an account follows its conversations and contacts, and no others', async () => {
  const { queryKey } = queries.conversations('a');
  queryClient.setQueryData(queryKey, [conversation('ana'), conversation('ben')]);
  await tell('conversation.upserted', conversation('ana', { unreadCount: 1 }));
  await tell('conversation.upserted', conversation('cem'));
  await tell('conversation.upserted', conversation('eva'), 'b');
  await tell('conversation.list.updated', { id: 'ben', removed: true });
  await tell('contact.alias.updated', contact('of ana', { alias: 'Ana from Porto' }));
  expect(queryClient.getQueryData(queryKey)).toMatchObject([
    { id: 'cem' },
    { id: 'ana', unreadCount: 1, contactName: 'Ana from Porto' },
  ]);
});

test('a chat whose number becomes another contact’s is read again, since nothing more is written there', async () => {
  const { queryKey } = queries.conversations('a');
  const providerConversationId = '351210550110@s.whatsapp.net';
  const isOld = async (contactId: string, phone: string) => {
    queryClient.setQueryData(queryKey, [conversation('ana', { providerConversationId })]);
    await tell('contact.alias.updated', contact(contactId, { phone }));
    return queryClient.getQueryState(queryKey)?.isInvalidated;
  };
  expect(await isOld('of ana', '+351210550110')).toBe(false);
  expect(await isOld('of ben', '+351210550111')).toBe(false);
  expect(await isOld('of ben', '+351210550110')).toBe(true);
});

test('an answer that was on its way does not undo what came meanwhile', async () => {
  const { promise, resolve } = Promise.withResolvers<Response>();
  vi.spyOn(window, 'fetch').mockReturnValue(promise);
  const reading = queryClient.fetchQuery(queries.conversations('a'));
  await tell('conversation.upserted', conversation('ana', { unreadCount: 1 }));
  await tell('conversation.list.updated', { id: 'ben', removed: true });
  resolve(Response.json([conversation('ana'), conversation('ben')]));
  expect(await reading).toMatchObject([{ id: 'ana', unreadCount: 1 }]);
});

/** What the chat and the frame around it show. Other screens have families of their own, with rules of their own. */
const inTheChat = [
  queries.accounts,
  queries.sendQueue,
  queries.conversations('a'),
  queries.contacts('a'),
  queries.messages('c'),
  queries.clientPanel('c'),
  queries.historyTasks,
  queries.preference,
  queries.integrationPreference,
  queries.metaApps,
  queries.metaConfigurations,
];

test.each<[RealtimeEventType, object, string]>([
  ['message.received', message('m1'), 'accounts'],
  ['message.status.changed', message('m1'), 'accounts send-queue'],
  ['translation.completed', translation('translated', '1'), 'accounts'],
  ['translation.preference.changed', {}, 'accounts translation-preference'],
  ['conversation.upserted', conversation('ana'), 'accounts'],
  ['conversation.history.updated', { conversations: 1 }, 'accounts conversations'],
  ['contact.upserted', { imported: true }, 'accounts client-panel contacts conversations messages'],
  ['crm.contact.created', { id: 'crm' }, 'accounts contacts'],
  ['history.sync.changed', { status: 'syncing' }, 'accounts history-tasks'],
  ['history.sync.changed', { status: 'completed' }, 'accounts contacts conversations history-tasks messages'],
  ['integration.preference.changed', {}, 'accounts integration-preference meta-apps meta-configurations'],
])('%s leaves to be read again: %s %s', async (event, data, families) => {
  for (const { queryKey } of inTheChat) queryClient.setQueryData(queryKey as QueryKey, []);
  await tell(event, data);
  const old = queryClient.getQueryCache().findAll({ predicate: ({ state }) => state.isInvalidated });
  expect(
    old
      .map(({ queryKey }) => queryKey[0])
      .sort()
      .join(' '),
  ).toBe(families);
});
