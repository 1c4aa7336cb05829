import { tmpdir } from 'node:os';
import { pino } from 'pino';
import { expect, test } from 'vitest';
import { buildDocumentCustomer } from '../../../test/builders/documents.ts';
import { serve } from '../../../test/builders/loopback-server.ts';
import { buildMessage } from '../../../test/builders/messages.ts';
import { buildMetaChat, startMeta, webhookServer } from '../../../test/builders/meta-channel.ts';
import { startSendQueue, textFor } from '../../../test/builders/send-queue.ts';
import { storedMessages } from '../../../test/builders/stored-chats.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { dbTime } from '../../db/records.ts';
import { ProductImageStore } from '../products/product-image-store.ts';
import type { SendProtection } from '../sending/send-protection.ts';
import { sendDocument } from './document-sending.ts';

const database = await testDatabase();

/** A customer of an official number, who wrote so many hours ago. */
async function start({ hoursAgo = 0 } = {}) {
  let queue: SendProtection | undefined;
  const official = await startMeta(database, { onReport: async (message) => queue?.takeReport(message) });
  const { graph, meta, app, accountId } = official;
  await meta.connect(accountId);
  const chat = await buildMetaChat(database, accountId);
  const wrote = (ago = 0) =>
    buildMessage(database, chat, { occurredAt: new Date(Date.now() - ago * 3_600_000).toISOString() });
  await wrote(hoursAgo);
  const customer = await buildDocumentCustomer(database, chat);
  const { owner, documents } = customer;
  const sending = await startSendQueue(database, { documents, provider: meta });
  queue = sending.queue;
  const needs = {
    ...customer,
    ...sending,
    productImages: new ProductImageStore(tmpdir()),
    documentToday: () => '2026-07-16',
    logger: pino({ enabled: false }),
  };
  const url = (await serve(webhookServer(meta))) + app.webhookPath;
  const report = (id: string | null | undefined, status: string) =>
    graph.deliver(url, graph.report({ statuses: [{ id, status }] }));
  return {
    ...customer,
    ...sending,
    graph,
    chat,
    wrote,
    send: (id: string) => sendDocument(needs, owner, id),
    sent: async () =>
      (await storedMessages(sending.repository, chat.id)).filter(({ direction }) => direction === 'outbound'),
    report,
    /** Meta says that it could not bring the message. */
    refuse: (id: string | null | undefined) => report(id, 'failed'),
    waiting: async () => (await sending.queue.status(owner)).failed,
  };
}

test('a document that Meta takes and refuses later has not been sent, and can be at once', async () => {
  const { owner, documents, create, send, sent, refuse, waiting, graph } = await start();
  const { id } = await create();
  expect(await send(id)).toMatchObject({ status: 'sent' });
  const [message] = await sent();
  await refuse(message?.providerMessageId);
  expect(await documents.listed(owner)).toMatchObject([{ id, status: 'failed' }]);
  expect(await documents.get(owner, id)).toMatchObject({ status: 'failed', canRetry: true });
  expect(await waiting()).toMatchObject([
    { messageId: message?.id, state: 'failed', canResend: false, reason: expect.stringContaining('单据') },
  ]);

  expect(await send(id)).toMatchObject({ status: 'sent' });
  expect(graph.messages).toHaveLength(2);
  expect(await waiting()).toEqual([]);
  expect(await sent()).toMatchObject([{ id: message?.id, status: 'accepted' }]);
  // Meta may say again what it said of the first attempt.
  await refuse(message?.providerMessageId);
  expect(await documents.get(owner, id)).toMatchObject({ status: 'sent' });
});

test('one that is refused while it is being sent leaves nothing to check', async () => {
  const { owner, documents, create, send, refuse, sent, graph } = await start();
  const { id } = await create('PL');
  let report: Promise<unknown> | undefined;
  graph.answer = ({ resource }) => {
    if (!resource.endsWith('/messages')) return undefined;
    report = refuse('wamid.refused');
    return { body: { messages: [{ id: 'wamid.refused' }] } };
  };
  const outcome = await send(id).catch((error) => error);
  await report;
  // Meta's word may come before or after the send has been recorded.
  if ('code' in outcome) expect(outcome).toMatchObject({ code: 'SEND_FAILED' });
  expect(await documents.get(owner, id)).toMatchObject({ status: 'failed', canRetry: true });
  graph.answer = () => undefined;
  expect(await send(id)).toMatchObject({ status: 'sent' });
  expect(await sent()).toHaveLength(1);
});

test.each([
  { resource: 'messages', refusal: { status: 400 }, code: 'META_SEND_REJECTED' },
  { resource: 'media', refusal: { status: 413 }, code: 'META_MEDIA_REJECTED' },
])('one whose $resource Meta refuses at once stays here with the reason', async (refused) => {
  const { owner, documents, create, send, sent, waiting, graph } = await start();
  const { id } = await create();
  graph.answer = ({ resource }) => (resource.endsWith(refused.resource) ? refused.refusal : undefined);
  await expect(send(id)).rejects.toMatchObject({ code: refused.code });
  expect(await documents.get(owner, id)).toMatchObject({ status: 'failed', canRetry: true });
  graph.answer = () => undefined;
  expect(await send(id)).toMatchObject({ status: 'sent' });
  expect(await sent()).toHaveLength(1);
  expect(await waiting()).toEqual([]);
});

test('a document waits for the customer’s next message when their last is a day old', async () => {
  const { create, send, wrote, graph, waiting } = await start({ hoursAgo: 25 });
  const { id } = await create();
  const late = { code: 'TEMPLATE_REQUIRED', httpStatus: 409 };
  await expect(send(id)).rejects.toMatchObject(late);
  await expect(send(id)).rejects.toMatchObject(late);
  expect(graph.messages).toEqual([]);
  expect(await waiting()).toEqual([]);
  await wrote();
  expect(await send(id)).toMatchObject({ status: 'sent' });
});

test('so does one whose turn in the queue comes when the day is over', async () => {
  const { owner, create, documents, channels, chat, send, wrote, graph, queue } = await start();
  const line = Promise.withResolvers<undefined>();
  graph.answer = () => line.promise;
  const ahead = channels.sendMessage(textFor(chat));
  const { id } = await create();
  const late = expect(send(id)).rejects.toMatchObject({ code: 'TEMPLATE_REQUIRED' });
  await expect.poll(async () => (await queue.status(owner)).queued).toBe(2);
  // The computer has slept.
  const yesterday = new Date(Date.now() - 25 * 3_600_000).toISOString();
  await database.query(
    `UPDATE messages SET occurred_at = $2 WHERE conversation_id = $1 AND direction = 'inbound'`,
    [chat.id, dbTime(yesterday)],
  );
  line.resolve(undefined);
  await ahead;
  await late;
  expect(await documents.get(owner, id)).toMatchObject({ status: 'failed', canRetry: true });
  await wrote();
  expect(await send(id)).toMatchObject({ status: 'sent' });
  expect(graph.messages).toHaveLength(2);
});

test('a document that Meta calls refused and then delivered has been sent', async () => {
  const { owner, documents, create, send, sent, report, waiting, graph } = await start();
  const { id } = await create();
  await send(id);
  const [message] = await sent();
  await report(message?.providerMessageId, 'failed');
  expect(await documents.get(owner, id)).toMatchObject({ status: 'failed' });
  expect(await waiting()).toHaveLength(1);
  await report(message?.providerMessageId, 'delivered');
  await expect.poll(waiting).toEqual([]);
  expect(await send(id)).toMatchObject({ status: 'sent', messageId: message?.id });
  expect(graph.messages).toHaveLength(1);
});

test('a text that Meta refuses later stands in the queue at once, and leaves again from there', async () => {
  const { owner, channels, queue, chat, refuse, waiting, sent, graph } = await start();
  const message = await channels.sendMessage(textFor(chat, 'The price is 12 USD'));
  expect(await waiting()).toEqual([]);
  await refuse(message.providerMessageId);
  const [item] = await waiting();
  expect(item).toMatchObject({ messageId: message.id, state: 'failed', canResend: true });
  await queue.retry(owner, item?.id ?? '');
  await expect.poll(sent).toMatchObject([{ id: message.id, status: 'accepted' }]);
  expect(graph.messages).toHaveLength(2);
  await expect.poll(waiting).toEqual([]);
});
