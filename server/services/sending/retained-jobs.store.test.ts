/*
 * Checks what becomes of `failed` and `unknown` messages that wait for the user: which decisions
 * are allowed, what they lead to, and what a restart makes of them. Many tests write a message row
 * first and start the queue afterwards, so that the start itself has to find it. Others bring a
 * job into that state by letting the `at` hook throw or hang at `delivered`. Decisions go through
 * `queue.retry`, which answers before the send has ended, so outcomes are polled from
 * `queue.status` or the repository.
 */
import { randomUUID } from 'node:crypto';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { strangerRefused } from '../../../shared/accounts/new-chat-lock.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import type { Message } from '../../../shared/types.ts';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { buildContact, randomPhone } from '../../../test/builders/contacts.ts';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { buildMessage } from '../../../test/builders/messages.ts';
import { buildOpenChat, startSendQueue, textFor } from '../../../test/builders/send-queue.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { ManualClock } from '../../../test/stand-ins/manual-clock.ts';
import { Repository } from '../../db/repository.ts';

const database = await testDatabase();

const picture = { messageType: 'image', media: { fileName: 'a.png', mimeType: 'image/png', sizeBytes: 3 } };

test.each([
  // the message as the last process left it, the user's decision, a refusal or the status that comes of it
  [{ status: 'failed' }, 'retry', 'accepted', 1],
  [{ status: 'failed', providerMessageId: 'refused' }, 'retry', 'accepted', 1],
  [{ status: 'unknown' }, 'retry', 'SEND_UNKNOWN', 0],
  [{ status: 'unknown' }, 'resend', 'accepted', 1],
  [{ status: 'sending' }, 'mark-sent', 'sent', 0],
  [{ status: 'failed', ...picture }, 'retry', 'ATTACHMENT_NOT_RETAINED', 0],
  [{ status: 'unknown', body: '[Meta 模板] welcome (en)' }, 'resend', 'ATTACHMENT_NOT_RETAINED', 0],
  [{ status: 'unknown', clientMessageId: 'reception-1' }, 'resend', 'RECEPTION_RETRY_BLOCKED', 0],
  [{ status: 'unknown', clientMessageId: 'reception-2' }, 'mark-sent', 'sent', 0],
] as const)('%o: %s gives %s', async (given, action, outcome, calls) => {
  const chat = await buildOpenChat(database);
  const clientMessageId = randomUUID();
  // `given` comes last, so a row can replace the random client id or the missing provider id.
  const send = { direction: 'outbound', providerMessageId: null, clientMessageId, ...given } as const;
  const { id } = await buildMessage(database, chat, send);
  let leaving = 0;
  const { queue, repository, events } = await startSendQueue(database, {
    at: (step) => {
      if (step === 'delivered') leaving++;
    },
  });
  const owner = (await repository.accountOfAnyOwner(chat.accountId))?.ownerUserId ?? '';
  const { failed } = await queue.status(owner);
  // A message left at `sending` may have reached the customer, so it is listed as `unknown` like
  // one already in doubt.
  const state = given.status === 'failed' ? 'failed' : 'unknown';
  expect(failed).toMatchObject([{ messageId: id, customerName: chat.contactName, state }]);
  const job = failed[0]?.id ?? '';
  // Another user's job is answered as if it didn't exist, which doesn't give away that it does.
  await expect(queue.retry('somebody else', job, action)).rejects.toMatchObject({ code: 'QUEUE_NOT_FOUND' });

  // Error codes are in capitals and statuses in small letters: `SEND_UNKNOWN` equals its own upper
  // case, `accepted` doesn't.
  const isRefusal = outcome === outcome.toUpperCase();
  if (isRefusal) {
    await expect(queue.retry(owner, job, action)).rejects.toMatchObject({ code: outcome });
    // A refused decision must change nothing: the job stays in the list with the same state and
    // reason.
    expect((await queue.status(owner)).failed).toEqual(failed);
  } else {
    expect(await queue.retry(owner, job, action)).toEqual({ ok: true });
    const settled = { queued: 0, failed: [] };
    await expect.poll(() => queue.status(owner)).toMatchObject(settled);
    expect(await repository.messageOfAnyOwner(id)).toMatchObject({ status: outcome });
  }
  // `mark-sent` settles the message without calling the channel, hence 0 calls though it succeeds.
  expect(leaving).toBe(calls);
  // Every window hears that it waits.
  expect(events.filter(({ data }) => (data as Message).status === 'queued')).toHaveLength(calls);
  await queue.close();
});

async function queuePath(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'retained-jobs-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  return join(folder, 'send-queue.json');
}

// Had the second attempt kept the state of the first, the user could retry a message that may
// already be with the customer.
test('a restart in the middle of a second attempt leaves it in doubt, whatever the first one failed of', async () => {
  const path = await queuePath();
  const chat = await buildOpenChat(database);
  const clock = new ManualClock();
  const attempts: string[] = [];
  const first = await startSendQueue(database, {
    path,
    clock,
    at(step) {
      if (step !== 'delivered') return undefined;
      // `push` returns the new length: the first attempt gives 1 and is refused, the second gives
      // 2 and hangs until the queue is closed around it.
      if (attempts.push(step) === 1) throw strangerRefused();
      return new Promise(() => {});
    },
  });
  const refused = first.channels.sendMessage(textFor(chat));
  await expect(clock.during(refused)).rejects.toMatchObject({ code: 'STRANGER_REFUSED' });
  const owner = (await first.repository.accountOfAnyOwner(chat.accountId))?.ownerUserId ?? '';
  const [failed] = (await first.queue.status(owner)).failed;
  // Makes sure that the first reason was really kept, so that the different one after the restart
  // means something.
  expect(failed?.reason).toBe(strangerRefused().message);
  await first.queue.retry(owner, failed?.id ?? '');
  // The second attempt must have reached the channel before the close, or the job would merely be
  // waiting.
  await clock.until(() => attempts.length === 2);
  await clock.during(first.queue.close());

  const { queue } = await startSendQueue(database, { path });
  // The reason of the first refusal is gone as well: it would wrongly tell the user that the
  // message hadn't left.
  const inDoubt = { state: 'unknown', reason: '发送状态未确认，请人工核对' };
  expect((await queue.status(owner)).failed).toMatchObject([inDoubt]);
  await queue.close();
});

test('a failure that the user has dismissed is told again only when the message fails once more', async () => {
  const path = await queuePath();
  const chat = await buildOpenChat(database);
  const outbound = { direction: 'outbound', providerMessageId: null } as const;
  // These rows are written before any queue runs, so the first start has to list all three.
  await buildMessage(database, chat, { ...outbound, clientMessageId: 'reception-1', status: 'failed' });
  await buildMessage(database, chat, { ...outbound, clientMessageId: 'text', status: 'failed' });
  await buildMessage(database, chat, { ...outbound, clientMessageId: 'doubtful', status: 'unknown' });
  const owner = (await new Repository(database).accountOfAnyOwner(chat.accountId))?.ownerUserId ?? '';
  const idOf = (clientMessageId: string) => `${chat.accountId}:${clientMessageId}`;
  const told = async ({ queue }: Awaited<ReturnType<typeof startSendQueue>>) =>
    (await queue.status(owner)).failed.map(({ id }) => id);

  const first = await startSendQueue(database, { path });
  await first.queue.retry(owner, idOf('reception-1'), 'dismiss');
  await first.queue.retry(owner, idOf('text'), 'dismiss');
  const inDoubt = first.queue.retry(owner, idOf('doubtful'), 'dismiss');
  // A message in doubt can't be dismissed. It needs a decision on whether it was sent, and stays
  // listed until then.
  await expect(inDoubt).rejects.toMatchObject({ code: 'SEND_UNKNOWN' });
  expect(await told(first)).toEqual([idOf('doubtful')]);
  await first.queue.close();

  const second = await startSendQueue(database, {
    path,
    // Whatever step comes first throws, so each attempt of this second queue ends in a refusal.
    at() {
      throw new DomainError('META_SEND_REJECTED', 409, 'The channel refuses it');
    },
  });
  // The dismissals outlast the restart, although the start looks for failed messages again.
  expect(await told(second)).toEqual([idOf('doubtful')]);
  // A dismissed job is out of the list but can still be found by its id and retried.
  await second.queue.retry(owner, idOf('text'));
  // The new failure brings the message back, behind the one that was listed all along.
  await expect.poll(() => told(second)).toEqual([idOf('doubtful'), idOf('text')]);
  await second.queue.close();
});

test('what may be with the customer stays in doubt when a second attempt is refused', async () => {
  // One outcome for each attempt: a plain error leaves open whether the message left, a
  // `DomainError` below 500 is a clear refusal. The third attempt finds the list empty and goes
  // through.
  const outcomes = [new Error('The line broke'), new DomainError('META_SEND_REJECTED', 422, 'Refused')];
  const { queue, channels, repository } = await startSendQueue(database, {
    at(step) {
      // `&&` keeps `shift` from running at other steps, which would use up the outcomes too early.
      const failure = step === 'delivered' && outcomes.shift();
      if (failure) throw failure;
    },
  });
  const chat = await buildOpenChat(database);
  const owner = (await repository.accountOfAnyOwner(chat.accountId))?.ownerUserId ?? '';
  const text = textFor(chat);
  await expect(channels.sendMessage(text)).rejects.toMatchObject({ code: 'SEND_UNKNOWN' });
  const [held] = (await queue.status(owner)).failed;
  const resend = () => queue.retry(owner, held?.id ?? '', 'resend');
  await resend();
  // The refusal speaks for the second attempt alone. The first may have arrived, so the job
  // returns just as it was held before, state and reason included.
  await expect.poll(() => queue.status(owner)).toMatchObject({ queued: 0, failed: [held] });
  const find = () => repository.findMessageByIdempotency(chat.accountId, null, text.clientMessageId);
  expect(await find()).toMatchObject({ status: 'unknown' });
  await resend();
  // An attempt that the channel accepts does end the doubt.
  await expect.poll(find).toMatchObject({ status: 'accepted' });
  await queue.close();
});

// A corrected number may belong to somebody else, so a message written for the old one is held
// back. It may go when the customer has written in this chat, when both numbers are forms of the
// same one, or when the old number wasn't known. In the third row the forms differ by the 9 after
// `+5511`, the digit that Brazilian mobile numbers gained.
test.each([
  // the number that was written to, what it is corrected to, who has written, whether it is sent again
  ['+4915112340001', '+4915112340002', 'nobody', false],
  ['+4915112340001', '+4915112340002', 'the customer', true],
  ['+551187654321', '+5511987654321', 'nobody', true],
  ['hidden', '+4915112340002', 'nobody', true],
])('%s, corrected to %s, from which %s wrote: sent again is %s', async (former, present, writer, isSent) => {
  const { id: accountId, ownerUserId } = await buildAccount(database, { provider: 'demo' });
  const address = former === 'hidden' ? '111222333444@lid' : `${former.slice(1)}@s.whatsapp.net`;
  const phone = former === 'hidden' ? null : former;
  const contact = await buildContact(database, { accountId, phone, providerContactId: address });
  const chat = await buildConversation(database, contact);
  const send = { direction: 'outbound', clientMessageId: 'text', providerMessageId: null } as const;
  await buildMessage(database, chat, { ...send, status: 'failed' });
  if (writer !== 'nobody') await buildMessage(database, chat);
  const { queue, repository } = await startSendQueue(database);
  await repository.updateAccountStatus(accountId, 'connected');
  // The number changes after the message was written and the queue started, so the retry has to
  // compare the two itself.
  await repository.updateContactDetails(ownerUserId, contact.id, { phone: present, company: '' });
  const retry = queue.retry(ownerUserId, `${accountId}:text`);
  if (isSent) await retry;
  else await expect(retry).rejects.toThrow(`发往 ${former} 的，客户的号码已改为 ${present}`);
  // A refused retry leaves the stored message `failed`, so the user can still decide on it.
  await expect
    .poll(() => repository.findMessageByIdempotency(accountId, null, 'text'))
    .toMatchObject({ status: isSent ? 'accepted' : 'failed' });
  await queue.close();
});

test('a failed message whose chat was deleted says so, and is not tried again in vain', async () => {
  const chat = await buildOpenChat(database);
  const failed = { direction: 'outbound', clientMessageId: 'text', providerMessageId: null } as const;
  await buildMessage(database, chat, { ...failed, status: 'failed' });
  const { queue, repository } = await startSendQueue(database);
  const owner = (await repository.accountOfAnyOwner(chat.accountId))?.ownerUserId ?? '';
  await repository.changeConversationList(owner, chat.id, 'hide');
  // The result is checked because the refusal below proves something only if the chat is really
  // gone.
  expect(await repository.removeConversationRecord(owner, chat.id)).toBe(true);
  const retry = queue.retry(owner, `${chat.accountId}:text`);
  // The refusal comes from the retry itself, so the user learns the reason at once and not from
  // another failed attempt.
  await expect(retry).rejects.toMatchObject({ code: 'SEND_TARGET', message: '账号或会话不存在' });
  await queue.close();
});

test('what waits leaves only between the numbers for which it was written, unless the user sends it again', async () => {
  const { queue, channels, repository } = await startSendQueue(database);
  const chat = await buildOpenChat(database);
  const { accountId } = chat;
  const owner = (await repository.accountOfAnyOwner(accountId))?.ownerUserId ?? '';
  // Holds a message back by taking the account offline, makes the change while it waits, and lets
  // it go. Gives the status of the message, or the text of the error if it was refused.
  async function sendDuring(change: () => Promise<unknown>) {
    await repository.updateAccountStatus(accountId, 'reconnecting');
    const sending = channels.sendMessage(textFor(chat));
    const outcome = sending.then(({ status }) => status).catch(({ message }) => message);
    // The change must come after the message is in the queue. Otherwise the message would already
    // be written for the new numbers and the test would show nothing.
    await expect.poll(() => queue.hasPendingSend(chat.id)).toBe(true);
    await change();
    await repository.updateAccountStatus(accountId, 'connected');
    return outcome;
  }
  // Gives a change to be made later: the account comes back with this phone number as its own.
  const link = (phone: string) => () => repository.updateAccountStatus(accountId, 'connecting', { phone });
  expect(await sendDuring(link('+551187654321'))).toBe('accepted');
  // The account's number gains a 9 after `+5511`, which makes it another form of the same number,
  // so the message still leaves.
  expect(await sendDuring(link('+5511987654321'))).toBe('accepted');
  const reason = '账号已换成另一个号码，请核对后重试';
  // This is a different number. The customer would get the message from a sender for whom it
  // wasn't written, so it fails and waits for the user.
  expect(await sendDuring(link('+4915112340001'))).toBe(reason);
  const { failed } = await queue.status(owner);
  expect(failed).toMatchObject([{ state: 'failed', reason, canResend: true }]);
  // The retry is the user's consent to the new number, and the same message now leaves.
  await queue.retry(owner, failed[0]?.id ?? '');
  await expect.poll(() => queue.status(owner)).toMatchObject({ queued: 0, failed: [] });

  const details = { phone: randomPhone(), company: '' };
  const correct = () => repository.updateContactDetails(owner, chat.contactId, details);
  // The same rule holds for the other end: a corrected customer number stops what was written for
  // the former one.
  expect(await sendDuring(correct)).toContain(`客户的号码已改为 ${details.phone}`);
  // Whoever writes to the old number after that sees it.
  expect(await sendDuring(async () => {})).toBe('accepted');
  await queue.close();
});
