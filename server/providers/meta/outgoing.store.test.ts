import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { DomainError } from '../../../shared/domain-error.ts';
import type { Conversation } from '../../../shared/types.ts';
import { buildContact } from '../../../test/builders/contacts.ts';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { buildMessage } from '../../../test/builders/messages.ts';
import { buildMetaChat, startMeta } from '../../../test/builders/meta-channel.ts';
import { textFor } from '../../../test/builders/send-queue.ts';
import { storedMessages } from '../../../test/builders/stored-chats.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { type GraphAnswer, tokenRefusal } from '../../../test/stand-ins/graph-api.ts';
import { ManualClock } from '../../../test/stand-ins/manual-clock.ts';
import { holdTimeLimits } from '../../../test/stand-ins/time-limits.ts';
import { META_SERVICE_WINDOW_MS } from './outgoing.ts';

const database = await testDatabase();

/** A connected number, and the chat with a customer who has just written. */
async function start(given?: Parameters<typeof startMeta>[1]) {
  const started = await startMeta(database, given);
  const { meta, accountId, repository } = started;
  await meta.connect(accountId);
  const newChat = (phone?: string) => buildMetaChat(database, accountId, phone);
  const chat = await newChat('+4915112345678');
  await buildMessage(database, chat);
  const outbound = async ({ id }: Conversation) =>
    (await storedMessages(repository, id)).filter(({ direction }) => direction === 'outbound');
  return { ...started, chat, newChat, outbound };
}

function attachmentFor(chat: Conversation, kind: 'image' | 'file' = 'file', caption = '') {
  const { body: _, ...target } = textFor(chat);
  const mimeType = kind === 'image' ? 'image/png' : 'application/pdf';
  return { ...target, kind, caption, mimeType, fileName: 'price list.pdf', buffer: Buffer.from('content') };
}

function templateFor(chat: Conversation, ...bodyParameters: string[]) {
  const { body: _, ...target } = textFor(chat);
  return { ...target, templateName: 'order_ready', languageCode: 'en_US', bodyParameters };
}

test('tells Meta what to send, and stores what was sent', async () => {
  const { graph, meta, chat, events } = await start();
  const to = { messaging_product: 'whatsapp', recipient_type: 'individual', to: '4915112345678' };
  const file = { fileName: 'price list.pdf', sizeBytes: 7 };

  events.length = 0;
  const text = await meta.sendMessage(textFor(chat, 'Danke, hier der Preis'));
  expect(text).toMatchObject({ status: 'accepted', sourceLanguage: 'de' });
  expect(text.providerMessageId).toMatch(/^wamid\./);
  expect(events.map(({ type }) => type)).toEqual(['message.accepted', 'message.status.changed']);
  const plain = await meta.sendTemplateMessage(templateFor(chat));
  const filled = await meta.sendTemplateMessage(templateFor(chat, 'Ana', '42'));
  expect([plain.body, filled.body]).toEqual([
    '[Meta 模板] order_ready (en_US)',
    '[Meta 模板] order_ready (en_US) · 参数：Ana | 42',
  ]);
  const document = await meta.sendMedia(attachmentFor(chat, 'file', ' The prices '));
  expect(document).toMatchObject({ body: 'The prices', messageType: 'file', media: file });
  const picture = await meta.sendMedia(attachmentFor(chat, 'image', '  '));
  expect(picture).toMatchObject({ body: file.fileName, messageType: 'image', sourceLanguage: null });

  const template = { name: 'order_ready', language: { code: 'en_US' } };
  const parameters = [
    { type: 'text', text: 'Ana' },
    { type: 'text', text: '42' },
  ];
  const id = expect.stringMatching(/^media-/);
  expect(graph.messages).toEqual([
    { ...to, type: 'text', text: { preview_url: false, body: 'Danke, hier der Preis' } },
    { ...to, type: 'template', template },
    { ...to, type: 'template', template: { ...template, components: [{ type: 'body', parameters }] } },
    { ...to, type: 'document', document: { id, caption: 'The prices', filename: file.fileName } },
    { ...to, type: 'image', image: { id } },
  ]);
  const [upload] = graph.requests.filter(({ resource }) => resource.endsWith('/media'));
  expect(upload?.body).toMatchObject({ messaging_product: 'whatsapp', type: 'document' });
  const uploaded = upload?.body.file as File;
  expect([uploaded.name, uploaded.type, await uploaded.text()]).toEqual([
    file.fileName,
    'application/pdf',
    'content',
  ]);
});

/** More than the channel's clock and ours may be apart. */
const MINUTE_MS = 60_000;

test('free words reach a customer until 24 hours after theirs, a template at any time', async () => {
  const clock = new ManualClock();
  const { graph, meta, newChat, outbound } = await start({ clock });
  const late = { code: 'TEMPLATE_REQUIRED', httpStatus: 409 };
  const silent = await newChat('+4915100000001');
  await expect(meta.sendMessage(textFor(silent))).rejects.toMatchObject(late);
  await expect(meta.sendMedia(attachmentFor(silent))).rejects.toMatchObject(late);
  expect(await outbound(silent)).toEqual([]);
  await meta.sendTemplateMessage(templateFor(silent));

  const wrote = async (phone: string, msAgo: number) => {
    const chat = await newChat(phone);
    await buildMessage(database, chat, { occurredAt: new Date(clock.now() - msAgo).toISOString() });
    return chat;
  };
  const justInTime = await wrote('+4915100000002', META_SERVICE_WINDOW_MS - MINUTE_MS);
  await meta.sendMessage(textFor(justInTime));
  const tooLate = await wrote('+4915100000003', META_SERVICE_WINDOW_MS + MINUTE_MS);
  await expect(meta.sendMessage(textFor(tooLate))).rejects.toMatchObject(late);
  expect(graph.messages.map(({ to }) => to)).toEqual(['4915100000001', '4915100000002']);
});

type Fault = [
  resource: 'messages' | 'media',
  answer: GraphAnswer,
  status: string,
  code: string,
  words: string,
];

test.each<Fault>([
  ['messages', { status: 400 }, 'failed', 'META_SEND_REJECTED', 'media send failed (HTTP 400)'],
  ['messages', { status: 429 }, 'failed', 'META_SEND_REJECTED', 'media send failed (HTTP 429)'],
  ['messages', { status: 408 }, 'unknown', 'META_SEND_UNCERTAIN', 'media send failed (HTTP 408)'],
  ['messages', { status: 500 }, 'unknown', 'META_SEND_UNCERTAIN', 'media send failed (HTTP 500)'],
  ['messages', { body: {} }, 'unknown', 'META_SEND_UNCERTAIN', 'did not return a message ID'],
  ['messages', { body: '<html>' }, 'unknown', 'SEND_UNKNOWN', '发送状态未确认'],
  ['messages', 'cut', 'unknown', 'SEND_UNKNOWN', '发送状态未确认'],
  ['media', { status: 413 }, 'failed', 'META_MEDIA_REJECTED', 'media upload failed (HTTP 413)'],
  ['media', { body: {} }, 'failed', 'META_MEDIA_REJECTED', 'did not return a media ID'],
  ['media', { status: 503 }, 'unknown', 'META_GRAPH_UNAVAILABLE', 'media upload failed (HTTP 503)'],
  ['media', 'cut', 'unknown', 'SEND_UNKNOWN', '发送状态未确认'],
])('%s answered with %o leaves the message %s', async (resource, answer, status, code, words) => {
  const { graph, meta, chat, outbound } = await start();
  graph.answer = (request) => (request.resource.endsWith(resource) ? answer : undefined);
  const attachment = attachmentFor(chat);
  const httpStatus = status === 'failed' ? 422 : 502;
  const message = expect.stringContaining(words);
  await expect(meta.sendMedia(attachment)).rejects.toMatchObject({ code, message, httpStatus });
  expect(await outbound(chat)).toMatchObject([{ status, providerMessageId: null }]);
  expect(graph.messages).toHaveLength(resource === 'messages' ? 1 : 0);

  // Only what has surely not left may be tried again.
  graph.answer = () => undefined;
  const again = meta.sendMedia(attachment);
  if (status === 'failed') await expect(again).resolves.toMatchObject({ status: 'accepted' });
  else await expect(again).rejects.toMatchObject({ code: 'SEND_UNKNOWN', httpStatus: 409 });
  expect(await outbound(chat)).toHaveLength(1);
});

test.each([
  ['messages', 401, 'credential_invalid'],
  ['media', 401, 'credential_invalid'],
  ['messages', 400, 'degraded'],
])('a token that is refused for the %s with %i shows on the account', async (resource, status, shown) => {
  const { graph, meta, chat, account, outbound } = await start();
  const both = Promise.withResolvers<void>();
  let sent = 0;
  graph.answer = async (request) => {
    const isSend = request.resource.endsWith(resource);
    if (isSend && ++sent === 2) both.resolve();
    if (isSend) await both.promise;
    return sent < 2 ? undefined : tokenRefusal(status);
  };
  const sends = [attachmentFor(chat), attachmentFor(chat)].map((one) => meta.sendMedia(one));
  expect((await Promise.allSettled(sends)).map((send) => send.status)).toEqual(['rejected', 'rejected']);
  await expect.poll(account).toMatchObject({ status: shown, lastError: expect.stringContaining('HTTP') });
  expect((await outbound(chat)).map((message) => message.status)).toEqual(['failed', 'failed']);
  // Two messages were refused, and one question asked.
  const checks = graph.requests.filter(({ resource: asked }) => asked === graph.phoneNumberId);
  expect(checks).toHaveLength(2);
});

test('messages that are refused while the token is checked begin no other check', async () => {
  const { graph, meta, chat, account } = await start();
  const checking = Promise.withResolvers<void>();
  const enough = Promise.withResolvers<void>();
  graph.answer = async ({ resource }) => {
    if (resource.endsWith('messages')) return tokenRefusal();
    checking.resolve();
    await enough.promise;
    return tokenRefusal();
  };
  const { length } = graph.requests;
  await meta.sendMessage(textFor(chat)).catch(() => {});
  await checking.promise;
  await meta.sendMessage(textFor(chat)).catch(() => {});
  enough.resolve();
  await expect.poll(account).toMatchObject({ status: 'credential_invalid' });
  // Two messages, and one question.
  expect(graph.requests).toHaveLength(length + 3);
});

test('an account that is logged out while a message is refused stays so', async () => {
  const { graph, meta, accountId, chat, account } = await start();
  const { length } = graph.requests;
  graph.answer = async ({ resource }) => {
    if (!resource.endsWith('messages')) return undefined;
    await meta.disconnect(accountId);
    return tokenRefusal();
  };
  await expect(meta.sendMessage(textFor(chat))).rejects.toMatchObject({ code: 'META_SEND_REJECTED' });
  expect(graph.requests).toHaveLength(length + 1);
  expect(await account()).toMatchObject({ status: 'logged_out' });
});

test('an answer that does not come in time leaves the message in doubt', async () => {
  const { graph, meta, chat, outbound } = await start();
  const endTimeLimits = holdTimeLimits();
  graph.answer = () => {
    endTimeLimits();
    return new Promise(() => {});
  };
  await expect(meta.sendMessage(textFor(chat))).rejects.toMatchObject({ code: 'SEND_UNKNOWN' });
  expect(await outbound(chat)).toMatchObject([{ status: 'unknown' }]);
  expect(graph.messages).toHaveLength(1);
});

test('the same message asked for twice at once leaves once, even while the account connects again', async () => {
  const { graph, meta, chat, accountId, repository } = await start();
  await repository.updateAccountStatus(accountId, 'connecting');
  const text = textFor(chat);
  const [one, other] = await Promise.all([meta.sendMessage(text), meta.sendMessage(text)]);
  expect(await meta.sendMessage(text)).toEqual(one);
  expect(other).toEqual(one);
  expect(graph.messages).toHaveLength(1);
});

test('what cannot be sent is refused before anything is stored', async () => {
  const { graph, meta, accountId, chat, newChat, outbound } = await start();
  const foreign = await buildConversation(database);
  const mismatch = { accountId, conversationId: foreign.id, clientMessageId: randomUUID(), body: 'Hello' };
  await expect(meta.sendMessage(mismatch)).rejects.toMatchObject({ code: 'ACCOUNT_CONVERSATION_MISMATCH' });
  const contact = await buildContact(database, {
    accountId,
    phone: '+4915100000004',
    providerContactId: 'group',
  });
  const noNumber = await buildConversation(database, contact);
  await expect(meta.sendTemplateMessage(templateFor(noNumber))).rejects.toMatchObject({
    code: 'INVALID_META_RECIPIENT',
  });
  await meta.disconnect(accountId);
  await expect(meta.sendMessage(textFor(chat))).rejects.toMatchObject({ code: 'ACCOUNT_NOT_CONNECTED' });
  expect((await Promise.all([chat, noNumber, await newChat()].map(outbound))).flat()).toEqual([]);
  expect(graph.messages).toEqual([]);
});

test('an automatic reply that a person calls off at the last moment does not leave', async () => {
  const { graph, meta, chat, outbound, events } = await start();
  const cancelled = new DomainError('RECEPTION_CANCELLED', 409, '发送前已被人工接管或关闭');
  const prepareReceptionSend = async () => () => {
    throw cancelled;
  };
  await expect(meta.sendMessage({ ...textFor(chat), prepareReceptionSend })).rejects.toBe(cancelled);
  await expect(meta.sendMedia({ ...attachmentFor(chat), prepareReceptionSend })).rejects.toBe(cancelled);
  expect((await outbound(chat)).map(({ status }) => status)).toEqual(['failed', 'failed']);
  expect(events.at(-1)).toMatchObject({ type: 'message.status.changed', data: { status: 'failed' } });
  expect(graph.messages).toEqual([]);
});
