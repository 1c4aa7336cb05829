import { expect, test } from 'vitest';
import { DomainError } from '../../../shared/domain-error.ts';
import { sendStateText } from '../../../shared/messages/send-state.ts';
import { buildContact, randomPhone } from '../../../test/builders/contacts.ts';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { buildMessage } from '../../../test/builders/messages.ts';
import { buildOpenChat, startSendQueue, textFor } from '../../../test/builders/send-queue.ts';
import { storedMessages } from '../../../test/builders/stored-chats.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { ManualClock } from '../../../test/stand-ins/manual-clock.ts';

import { Repository } from '../../db/repository.ts';
import { DemoProvider } from '../../providers/demo-provider.ts';

const database = await testDatabase();

test('equal requests are one message, and its id never reaches a second conversation', async () => {
  const left: string[] = [];
  const { queue, channels, repository } = await startSendQueue(database, {
    at: (step, { clientMessageId }) => {
      if (step === 'delivered') left.push(clientMessageId);
    },
  });
  const chat = await buildOpenChat(database);
  const other = await buildOpenChat(database, chat.accountId);
  const text = textFor(chat);
  const requests = Array.from({ length: 10 }, () => channels.sendMessage(text));
  const messages = await Promise.all(requests);
  expect(new Set(messages.map(({ id, status }) => `${id} ${status}`)).size).toBe(1);

  expect((await channels.sendMessage({ ...text, body: 'Other words' })).id).toBe(messages[0]?.id);
  const conflict = { code: 'CLIENT_MESSAGE_CONFLICT' };
  await expect(channels.sendMessage({ ...text, conversationId: other.id })).rejects.toMatchObject(conflict);
  const next = textFor(chat);
  const sending = queue.send({ kind: 'text', command: next });
  const reused = queue.send({ kind: 'text', command: { ...next, conversationId: other.id } });
  await expect(reused).rejects.toMatchObject(conflict);
  await sending;
  expect(left).toEqual([text.clientMessageId, next.clientMessageId]);
  expect(await storedMessages(repository, chat.id)).toHaveLength(2);
  expect(await storedMessages(repository, other.id)).toHaveLength(0);
});

test('nothing is kept of a message to a chat from an export, which no retry could send', async () => {
  const { queue, channels, repository } = await startSendQueue(database);
  const { accountId } = await buildOpenChat(database);
  const contact = await buildContact(database, { accountId, providerContactId: 'imported-file:1' });
  const chat = await buildConversation(database, contact);
  const refusal = { code: 'WHATSAPP_ADDRESS_MISSING', httpStatus: 422 };
  await expect(channels.sendMessage(textFor(chat))).rejects.toMatchObject(refusal);
  expect(await storedMessages(repository, chat.id)).toEqual([]);
  const owner = (await repository.accountOfAnyOwner(accountId))?.ownerUserId ?? '';
  expect((await queue.status(owner)).failed).toEqual([]);
});

test('a message whose turn comes when its number is somebody else’s does not leave', async () => {
  const clock = new ManualClock();
  const repository = new Repository(database);
  const provider = new DemoProvider({ repository, publish: () => {} });
  const { channels, events } = await startSendQueue(database, { clock, delayMs: 3000, provider });
  const chat = await buildOpenChat(database);
  const { accountId, contactId, contactPhone: phone } = chat;
  await clock.during(channels.sendMessage(textFor(chat, 'first')));
  const waiting = channels.sendMessage(textFor(chat, 'second'));
  const refused = expect(waiting).rejects.toMatchObject({ code: 'WHATSAPP_ADDRESS_MISSING' });
  await clock.until(() => events.some(({ type }) => type === 'sending.queued'));
  const owner = (await repository.accountOfAnyOwner(accountId))?.ownerUserId ?? '';
  await repository.updateContactDetails(owner, contactId, { phone: randomPhone(), company: '' });
  await repository.upsertContact({ accountId, phone, source: 'demo', origin: 'manual' });
  await clock.during(refused);
  const left = (await storedMessages(repository, chat.id)).filter(
    ({ providerMessageId }) => providerMessageId,
  );
  expect(left.map(({ body }) => body)).toEqual(['first']);
});

test('a conversation gets its messages in order, 3 s apart, and four conversations are served at once', async () => {
  const clock = new ManualClock();
  const open = Promise.withResolvers<void>();
  const left: { conversationId: string; body: string; time: number }[] = [];
  let started = 0;
  const { queue, events } = await startSendQueue(database, {
    clock,
    delayMs: 3000,
    at: (step, command) => {
      if (step === 'checked') started++;
      if (step === 'stored') return open.promise;
      if (step !== 'delivered' || !('body' in command)) return;
      left.push({ conversationId: command.conversationId, body: command.body, time: clock.now() });
    },
  });
  const first = await buildOpenChat(database);
  const chats = [first];
  while (chats.length < 6) chats.push(await buildOpenChat(database, first.accountId));
  const texts = ['one', 'two', 'three'].flatMap((body) => chats.map((chat) => textFor(chat, body)));
  const sends = Promise.all(texts.map((command) => queue.send({ kind: 'text', command })));
  await clock.until(() => started === 4);
  for (let second = 0; second < 20; second++) await clock.pass(1000);
  expect(started).toBe(4);
  open.resolve();
  await clock.during(sends);

  for (const chat of chats) {
    const own = left.filter(({ conversationId }) => conversationId === chat.id);
    expect(own.map(({ body }) => body)).toEqual(['one', 'two', 'three']);
    const pauses = own.slice(1).map(({ time }, index) => time - (own[index]?.time ?? 0));
    expect(Math.min(...pauses)).toBeGreaterThanOrEqual(3000);
  }
  const notice = expect.stringMatching(/^为避免触发风控，已放慢发送速度（还需等待 [1-3] 秒）$/);
  expect(events).toContainEqual({
    type: 'sending.queued',
    accountId: first.accountId,
    data: expect.objectContaining({ message: notice, queued: expect.any(Number) }),
  });
});

const refused = new DomainError('TEMPLATE_REQUIRED', 409, 'An approved template is required');
const uncertain = new DomainError('META_SEND_UNCERTAIN', 502, 'HTTP 500');
const broken = new Error('socket closed');
const inDoubt = { code: 'SEND_UNKNOWN', httpStatus: 502, message: '发送状态未确认，请人工核对' };

test.each([
  // where the channel fails, how, what the caller hears, what is kept, what a repeat hears
  ['checked', refused, refused, 'failed', 'MESSAGE_ALREADY_FAILED'],
  ['checked', broken, inDoubt, 'unknown', 'SEND_UNKNOWN'],
  ['stored', refused, refused, 'failed', 'MESSAGE_ALREADY_FAILED'],
  ['delivered', broken, inDoubt, 'unknown', 'SEND_UNKNOWN'],
  ['delivered', uncertain, { ...inDoubt, code: 'META_SEND_UNCERTAIN' }, 'unknown', 'SEND_UNKNOWN'],
] as const)('%s, then "%s"', async (failingStep, error, answer, state, repeat) => {
  let calls = 0;
  const clock = new ManualClock();
  const { queue, channels, repository } = await startSendQueue(database, {
    clock,
    at: (step) => {
      if (step === 'checked') calls++;
      if (step === failingStep) throw error;
    },
  });
  const chat = await buildOpenChat(database);
  const text = textFor(chat);
  await expect(clock.during(channels.sendMessage(text))).rejects.toMatchObject({
    code: answer.code,
    httpStatus: answer.httpStatus,
    message: answer.message,
  });
  const [message] = await storedMessages(repository, chat.id);
  expect(message).toMatchObject({ status: state, body: 'Hello', clientMessageId: text.clientMessageId });
  const owner = (await repository.accountOfAnyOwner(chat.accountId))?.ownerUserId ?? '';
  const kept = { state, messageId: message?.id, canResend: true, reason: sendStateText(state) };
  expect(await queue.status(owner)).toMatchObject({ queued: 0, failed: [kept] });
  await expect(channels.sendMessage(text)).rejects.toMatchObject({ code: repeat });
  expect(calls).toBe(1);
  if (state === 'failed') return;

  // Only the channel's own word ends the doubt.
  await repository.updateMessageStatus(message?.id ?? '', 'delivered');
  await clock.until(async () => (await queue.status(owner)).failed.length === 0);
  expect(await clock.during(channels.sendMessage(text))).toMatchObject({
    id: message?.id,
    status: 'delivered',
  });
  expect(calls).toBe(1);
});

test('who asks for a message while it is sent again hears how that went', async () => {
  const [reached, line] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  let calls = 0;
  const { queue, repository } = await startSendQueue(database, {
    at: (step) => {
      if (step !== 'stored') return;
      if (++calls === 1) throw refused;
      reached.resolve();
      return line.promise;
    },
  });
  const chat = await buildOpenChat(database);
  const send = { kind: 'text', command: textFor(chat) } as const;
  await expect(queue.send(send)).rejects.toMatchObject({ code: refused.code });
  const owner = (await repository.accountOfAnyOwner(chat.accountId))?.ownerUserId ?? '';
  const job = (await queue.status(owner)).failed[0]?.id ?? '';
  await queue.retry(owner, job);
  await reached.promise;
  const answer = expect(queue.send(send)).resolves.toMatchObject({ status: 'accepted' });
  // Comes after the send, which has been judged by then.
  await expect(queue.retry(owner, job)).rejects.toMatchObject({ code: 'QUEUE_NOT_FOUND' });
  line.resolve();
  await answer;
  expect(calls).toBe(2);
});

test('a message in doubt that the channel refuses later has failed', async () => {
  const clock = new ManualClock();
  const { queue, channels, repository } = await startSendQueue(database, {
    clock,
    at: (step) => {
      if (step === 'delivered') throw broken;
    },
  });
  const chat = await buildOpenChat(database);
  await expect(clock.during(channels.sendMessage(textFor(chat)))).rejects.toMatchObject(inDoubt);
  const [message] = await storedMessages(repository, chat.id);
  await repository.updateMessageStatus(message?.id ?? '', 'failed', 'refused');
  const owner = (await repository.accountOfAnyOwner(chat.accountId))?.ownerUserId ?? '';
  await clock.until(async () => (await queue.status(owner)).failed[0]?.state === 'failed');
  expect(await storedMessages(repository, chat.id)).toMatchObject([{ status: 'failed' }]);
});

test('more than ten new conversations within ten minutes are a warning, earlier ones from elsewhere are not', async () => {
  const { queue, repository } = await startSendQueue(database);
  const { accountId } = await buildOpenChat(database);
  const owner = (await repository.accountOfAnyOwner(accountId))?.ownerUserId ?? '';
  for (let count = 2; count <= 10; count++) await buildOpenChat(database, accountId);
  expect((await queue.status(owner)).warnings).toEqual([]);
  // As a history and a file bring them.
  const known = await buildOpenChat(database, accountId);
  await buildMessage(database, known, { historical: true, occurredAt: '2024-05-01T08:00:00.000Z' });
  const { id: contactId } = await buildContact(database, { accountId });
  const file = { accountId, contactId, providerConversationId: 'imported-file:2', imported: true };
  await repository.upsertConversation(file);
  expect((await queue.status(owner)).warnings).toEqual([]);
  await buildOpenChat(database, accountId);
  expect((await queue.status(owner)).warnings).toEqual(['10 分钟内新建会话超过 10 个，请控制主动联系频率']);
});
