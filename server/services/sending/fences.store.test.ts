import { expect, test, vi } from 'vitest';
import { DomainError } from '../../../shared/domain-error.ts';
import { buildOpenChat, startSendQueue, textFor } from '../../../test/builders/send-queue.ts';
import { storedMessages } from '../../../test/builders/stored-chats.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import type { DocumentChecks } from './queue-state.ts';

const database = await testDatabase();

test('an account that is being removed sends nothing, and one that is sending is not removed', async () => {
  const answer = Promise.withResolvers<void>();
  let isLeaving = false;
  const { queue, channels, repository } = await startSendQueue(database, {
    at: (step) => {
      isLeaving ||= step === 'delivered';
      return isLeaving ? answer.promise : undefined;
    },
  });
  const chat = await buildOpenChat(database);
  const { accountId } = chat;
  const owner = (await repository.accountOfAnyOwner(accountId))?.ownerUserId ?? '';
  const sending = channels.sendMessage(textFor(chat));
  await expect.poll(() => isLeaving).toBe(true);
  await expect(queue.beginAccountRemoval(accountId)).rejects.toMatchObject({ code: 'ACCOUNT_SENDING' });
  answer.resolve();
  await sending;

  await repository.updateAccountStatus(accountId, 'reconnecting');
  const waiting = channels.sendMessage(textFor(chat));
  const cancelled = expect(waiting).rejects.toMatchObject({ code: 'ACCOUNT_REMOVED', httpStatus: 410 });
  await expect.poll(() => queue.hasPendingSend(chat.id)).toBe(true);
  const release = await queue.beginAccountRemoval(accountId);
  await expect(queue.beginAccountRemoval(accountId)).rejects.toMatchObject({ code: 'ACCOUNT_DELETE_BUSY' });
  await expect(channels.sendMessage(textFor(chat))).rejects.toMatchObject({ code: 'ACCOUNT_REMOVING' });
  await queue.forgetAccount(accountId);
  await cancelled;
  expect(await queue.status(owner)).toMatchObject({ queued: 0, failed: [] });
  expect(queue.hasPendingSend(chat.id)).toBe(false);

  release();
  await repository.updateAccountStatus(accountId, 'connected');
  expect(await channels.sendMessage(textFor(chat))).toMatchObject({ status: 'accepted' });
});

test('a removal that begins right before a message leaves holds it back, and puts nothing in doubt', async () => {
  const { queue, channels, repository } = await startSendQueue(database);
  const chat = await buildOpenChat(database);
  const neighbour = await buildOpenChat(database);
  await repository.updateAccountStatus(chat.accountId, 'reconnecting');
  const sending = channels.sendMessage(textFor(chat));
  await expect.poll(() => queue.hasPendingSend(chat.id)).toBe(true);

  // The removal waits for what is being taken into the queue.
  const isAdmitted = Promise.withResolvers<void>();
  const passes = vi.spyOn(repository, 'accountsOfAllOwners');
  const { findMessageByIdempotency } = repository;
  let removal: Promise<() => void> | undefined;
  vi.spyOn(repository, 'findMessageByIdempotency').mockImplementation(async (...send) => {
    if (send[0] === neighbour.accountId) {
      await repository.updateAccountStatus(chat.accountId, 'connected');
      await isAdmitted.promise;
    } else if (!removal) {
      removal = queue.beginAccountRemoval(chat.accountId);
      passes.mockClear();
    }
    return findMessageByIdempotency(...send);
  });
  const next = channels.sendMessage(textFor(neighbour));
  await expect.poll(() => removal && passes.mock.calls.length).toBeTruthy();
  isAdmitted.resolve();
  (await removal)?.();
  expect(await Promise.all([sending, next])).toMatchObject([{ status: 'accepted' }, { status: 'accepted' }]);
});

test('a trade document leaves only while its own request lasts, and again once the user has looked', async () => {
  const requests = new Map<string, string>();
  const blocked = new DomainError('DOCUMENT_DISPATCH_BLOCKED', 409, '单据发送许可已失效，请核查后显式重试');
  const documents: DocumentChecks = {
    async dispatchFor(_owner, _accountId, _conversationId, id, expected) {
      if (!id.startsWith('document-')) return undefined;
      const requestId = requests.get(id);
      if (!requestId || (expected && expected.requestId !== requestId)) throw blocked;
      return { id, attemptId: 'attempt', requestId };
    },
    assertDispatchActive({ id, requestId }) {
      if (requests.get(id) !== requestId) throw blocked;
    },
  };
  const { queue, channels, repository } = await startSendQueue(database, { documents });
  const chat = await buildOpenChat(database);
  const owner = (await repository.accountOfAnyOwner(chat.accountId))?.ownerUserId ?? '';
  const document = textFor(chat, 'Quotation', `document-${chat.id}`);
  const id = document.clientMessageId;
  await expect(channels.sendMessage(document)).rejects.toBe(blocked);

  await repository.updateAccountStatus(chat.accountId, 'reconnecting');
  requests.set(id, 'first request');
  const inDoubt = expect(channels.sendMessage(document)).rejects.toMatchObject({
    code: blocked.code,
    message: '发送状态未确认，请人工核对',
  });
  await expect.poll(() => queue.hasPendingSend(chat.id)).toBe(true);
  const release = () => queue.releaseVerifiedNotSent(owner, chat.accountId, id);
  await expect(release()).rejects.toMatchObject({ code: 'DOCUMENT_SENDING' });
  requests.delete(id);
  await repository.updateAccountStatus(chat.accountId, 'connected');
  await inDoubt;
  const { failed } = await queue.status(owner);
  expect(failed).toMatchObject([{ state: 'unknown', body: 'Quotation', canResend: false }]);
  // The queue alone can't send it, and must not seem to.
  const retry = queue.retry(owner, failed[0]?.id ?? '', 'resend');
  await expect(retry).rejects.toMatchObject({ code: blocked.code });

  await release();
  expect((await queue.status(owner)).failed).toEqual([]);
  requests.set(id, 'second request');
  expect(await channels.sendMessage(document)).toMatchObject({ status: 'accepted' });
  await expect(release()).rejects.toMatchObject({ code: 'DOCUMENT_RECEIPT_EXISTS' });
});

test('an automatic reply can be called off until the last moment', async () => {
  const { queue, channels, repository } = await startSendQueue(database);
  const cancelled = new DomainError('RECEPTION_CANCELLED', 409, '发送前已被人工接管或关闭');
  const paused: string[] = [];
  channels.setReception({
    receptionGuard:
      async ({ receptionJobId }, preflight) =>
      () => {
        if (!preflight && receptionJobId === 'taken over') throw cancelled;
      },
    manualIntent: async (_accountId, conversationId) => {
      paused.push(conversationId);
    },
    legacyAllowed: async () => false,
  });
  const chat = await buildOpenChat(database);
  const { accountId } = chat;
  const owner = (await repository.accountOfAnyOwner(accountId))?.ownerUserId ?? '';
  const reply = (job: string) => ({
    ...textFor(chat, job, `reception-${chat.id}-${job}`),
    receptionJobId: job,
  });

  await expect(channels.sendMessage(reply('taken over'))).rejects.toBe(cancelled);
  const unsent = { status: 'failed', providerMessageId: null };
  expect(await storedMessages(repository, chat.id)).toMatchObject([unsent]);

  await repository.updateAccountStatus(accountId, 'reconnecting');
  const waiting = channels.sendMessage(reply('waiting'));
  const calledOff = expect(waiting).rejects.toMatchObject({
    code: 'RECEPTION_CANCELLED',
    message: 'AI 回复已取消',
  });
  await expect.poll(() => queue.hasPendingSend(chat.id)).toBe(true);
  await queue.cancelReception(accountId, reply('waiting').clientMessageId);
  await calledOff;
  expect(await queue.status(owner)).toMatchObject({ queued: 0, failed: [] });
  expect(paused).toEqual([]);
});

test('the user takes back what still waits, also while it is asked for anew, and nothing that has begun', async () => {
  const calls: string[] = [];
  const { queue, channels, repository } = await startSendQueue(database, {
    at: (step, { clientMessageId }) => {
      if (step === 'delivered') calls.push(clientMessageId);
    },
  });
  const chat = await buildOpenChat(database);
  const { accountId } = chat;
  const owner = (await repository.accountOfAnyOwner(accountId))?.ownerUserId ?? '';
  const sent = textFor(chat);
  await channels.sendMessage(sent);
  const withdraw = (clientMessageId: string, who = owner) => queue.withdraw(who, accountId, clientMessageId);
  await expect(withdraw(sent.clientMessageId)).rejects.toMatchObject({ code: 'SEND_UNDER_WAY' });

  await repository.updateAccountStatus(accountId, 'reconnecting');
  const unwanted = textFor(chat);
  const refused = { code: 'SEND_WITHDRAWN' };
  const first = expect(channels.sendMessage(unwanted)).rejects.toMatchObject(refused);
  await expect.poll(() => queue.hasPendingSend(chat.id)).toBe(true);
  await expect(withdraw(unwanted.clientMessageId, 'somebody else')).rejects.toMatchObject({
    httpStatus: 404,
  });
  await withdraw(unwanted.clientMessageId);
  await first;
  await expect(channels.sendMessage(unwanted)).rejects.toMatchObject(refused);
  await repository.updateAccountStatus(accountId, 'connected');
  await channels.sendMessage(textFor(chat));
  expect(calls).toHaveLength(2);
  expect(calls).not.toContain(unwanted.clientMessageId);
  await queue.close();
});

test('a message that failed and waits once more can still be called off, and is a failed one again', async () => {
  const refusal = new DomainError('TEMPLATE_REQUIRED', 409, 'The customer has not written for a day');
  let isRefusing = true;
  const { queue, channels, repository } = await startSendQueue(database, {
    delayMs: 3_600_000,
    at() {
      if (isRefusing) throw refusal;
    },
  });
  const chat = await buildOpenChat(database);
  const owner = (await repository.accountOfAnyOwner(chat.accountId))?.ownerUserId ?? '';
  const { clientMessageId, ...text } = textFor(chat);
  const withdraw = () => queue.withdraw(owner, chat.accountId, clientMessageId);
  await expect(channels.sendMessage({ ...text, clientMessageId })).rejects.toBe(refusal);
  // There is nothing to call off, and nothing that could leave.
  await withdraw();
  const failed = [{ state: 'failed', canResend: true }];
  expect(await queue.status(owner)).toMatchObject({ waiting: [], failed });

  isRefusing = false;
  await channels.sendMessage(textFor(chat));
  await queue.retry(owner, `${chat.accountId}:${clientMessageId}`);
  const waiting = [{ id: clientMessageId, conversationId: chat.id, body: 'Hello' }];
  expect(await queue.status(owner)).toMatchObject({ waiting, failed: [] });
  await withdraw();
  expect(await queue.status(owner)).toMatchObject({ waiting: [], failed });
  await queue.close();
});
