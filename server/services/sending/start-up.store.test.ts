import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { DomainError } from '../../../shared/domain-error.ts';
import { buildOpenChat, startSendQueue, textFor } from '../../../test/builders/send-queue.ts';
import { storedMessages } from '../../../test/builders/stored-chats.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { ManualClock } from '../../../test/stand-ins/manual-clock.ts';
import type { MediaContent } from '../../providers/channel-provider.ts';

const database = await testDatabase();

let folder: string;
let path: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'send-queue-'));
});
beforeEach(({ task }) => {
  path = join(folder, `${task.id}.json`);
});
afterAll(() => rm(folder, { recursive: true }));

test('a stop keeps what waits for the next start, and leaves the file alone afterwards', async () => {
  const answer = Promise.withResolvers<void>();
  const clock = new ManualClock();
  let isLeaving = false;
  const stopped = await startSendQueue(database, {
    path,
    clock,
    at: (step) => {
      isLeaving ||= step === 'delivered';
      return isLeaving ? answer.promise : undefined;
    },
  });
  const { repository } = stopped;
  const chat = await buildOpenChat(database);
  const offline = await buildOpenChat(database);
  await repository.updateAccountStatus(offline.accountId, 'reconnecting');
  const { body: caption, ...target } = textFor(offline, '价格 "buffer":"1"');
  const attachment = {
    fileName: 'price.pdf',
    mimeType: 'application/pdf',
    buffer: Buffer.from([0, 255, 128]),
  };
  const waiting: MediaContent = { ...target, kind: 'file', caption, ...attachment };
  const paused = {
    code: 'SEND_PAUSED',
    message: '应用已暂停发送，队列已保存，重启后继续',
    details: undefined,
  };
  const answers = Promise.all([
    expect(stopped.channels.sendMedia(waiting)).rejects.toMatchObject(paused),
    expect(stopped.channels.sendMessage(textFor(chat))).rejects.toMatchObject(paused),
  ]);
  await clock.until(() => isLeaving && stopped.queue.hasPendingSend(offline.id));
  await clock.during(stopped.queue.close());
  await answers;
  const refusal = { code: 'SEND_PAUSED', message: '发送服务已暂停', details: { accepted: false } };
  await expect(stopped.channels.sendMessage(textFor(chat))).rejects.toMatchObject(refusal);

  await repository.updateAccountStatus(offline.accountId, 'connected');
  const received: unknown[] = [];
  const next = await startSendQueue(database, {
    path,
    at: (step, command) => {
      if (step === 'delivered') received.push(command);
    },
  });
  // A repeat joins the stored job, whatever it says itself.
  await next.channels.sendMedia({ ...waiting, caption: 'Other words' });
  expect(received).toEqual([expect.objectContaining(waiting)]);
  expect(await storedMessages(repository, chat.id)).toMatchObject([{ status: 'unknown' }]);

  await next.queue.close();
  expect(await readdir(path.replace('.json', '-attachments'))).toEqual([]);
  const content = await readFile(path, 'utf8');
  answer.resolve();
  await expect.poll(() => storedMessages(repository, chat.id)).toMatchObject([{ status: 'accepted' }]);
  expect(await readFile(path, 'utf8')).toBe(content);
});

test('a file of an older version is taken over, with a document whose permit nobody can check', async () => {
  const chat = await buildOpenChat(database);
  const job = (body: string, facts = {}) => {
    const command = { ...textFor(chat, body), unheardOf: true };
    const id = `${command.accountId}:${command.clientMessageId}`;
    return { id, owner: 'u_old', kind: 'text', command, createdAt: '2026-01-01T00:00:00.000Z', ...facts };
  };
  const permit = { id: 'document', attemptId: 'attempt', requestId: 'request' };
  const now = Date.now();
  const entry = { owner: 'u_old', accountId: 'a', conversationId: 'c', template: 'same text' };
  const history = Array.from({ length: 31 }, (_, index) => ({ ...entry, time: now - index * 1000 }));
  const content = {
    version: 1,
    firstSends: { a: 1 },
    daily: [2],
    jobs: [job('document', { document: permit }), job('plain')],
    failed: [job('failed')],
    history: [...history, { ...entry, time: now - 3_600_000 }],
  };
  await writeFile(path, JSON.stringify(content));
  const { queue, repository } = await startSendQueue(database, { path });
  await expect
    .poll(() => queue.status('u_old'))
    .toMatchObject({
      queued: 0,
      failed: [
        { body: 'failed', state: 'failed' },
        { body: 'document', state: 'unknown' },
      ],
      warnings: ['同一模板消息 1 小时内已发送超过 30 条，请避免群发'],
    });
  const statuses = (await storedMessages(repository, chat.id)).map(({ body, status }) => [body, status]);
  expect(Object.fromEntries(statuses)).toEqual({ document: 'unknown', plain: 'accepted' });
  await queue.close();
  const written = JSON.parse(await readFile(path, 'utf8'));
  expect(written).toMatchObject({ version: 2, firstSends: { a: 1 }, daily: [2], jobs: [] });
  expect(written.history).toHaveLength(32);
});

test('what was withdrawn in doubt is nobody’s job after a restart', async () => {
  const chat = await buildOpenChat(database);
  const { repository, queue } = await startSendQueue(database, {
    path,
    at() {
      throw new Error('The line broke');
    },
  });
  const owner = (await repository.accountOfAnyOwner(chat.accountId))?.ownerUserId ?? '';
  await expect(queue.send({ kind: 'text', command: textFor(chat) })).rejects.toThrow();
  const [held] = (await queue.status(owner)).failed;
  await queue.close();
  await repository.markMessageRevoked(held?.messageId ?? '');
  // With the job that an earlier version kept, and without it.
  for (const file of [path, undefined]) {
    const next = await startSendQueue(database, { path: file });
    expect((await next.queue.status(owner)).failed).toEqual([]);
    await next.queue.close();
  }
});

test('a failed attachment that an older version kept moves to a file of its own, and is missed when that one is gone', async () => {
  const chat = await buildOpenChat(database);
  const { body: caption, ...target } = textFor(chat, '');
  const buffer = Buffer.from([0, 255, 128]);
  const file = { kind: 'file', fileName: 'price.pdf', mimeType: 'application/pdf', caption };
  const id = `${target.accountId}:${target.clientMessageId}`;
  const command = { ...target, ...file, buffer: buffer.toString('base64') };
  const job = { id, owner: 'u_old', kind: 'media', command, createdAt: '2026-01-01T00:00:00.000Z' };
  await writeFile(path, JSON.stringify({ version: 2, jobs: [], failed: [job] }));
  const restart = async () => {
    const { queue } = await startSendQueue(database, { path });
    const { failed } = await queue.status('u_old');
    await queue.close();
    return failed;
  };
  for (let start = 1; start <= 2; start++) {
    expect(await restart()).toMatchObject([{ attachmentName: 'price.pdf', canResend: true }]);
  }
  expect(await readFile(path, 'utf8')).not.toContain('buffer');
  const attachments = path.replace('.json', '-attachments');
  const names = await readdir(attachments);
  expect(await Promise.all(names.map((name) => readFile(join(attachments, name))))).toEqual([buffer]);

  await rm(attachments, { recursive: true });
  const reason = '原附件未保留，请重新选择文件';
  expect(await restart()).toMatchObject([{ state: 'failed', canResend: false, reason }]);
});

test.each(['{"version":2', '{"version":3,"jobs":[]}', '{"version":2}'])('%s ends the start', async (text) => {
  await writeFile(path, text);
  const message = '发送队列无法读取；请保留队列文件联系支持';
  await expect(startSendQueue(database, { path })).rejects.toThrow(message);
  expect(await readFile(path, 'utf8')).toBe(text);
});

test('what follows a send is done once, step by step, and holds up nobody', async () => {
  const clock = new ManualClock();
  const done: string[] = [];
  const attempts: number[] = [];
  let hasSecondLeft = false;
  const { queue, channels } = await startSendQueue(database, {
    clock,
    afterSend: [
      async (send, message) => {
        if (send.kind === 'text') done.push(send.command.body);
        return message;
      },
      async (send, message) => {
        if (send.kind !== 'text' || send.command.body !== 'first') return message;
        attempts.push(clock.now());
        if (!hasSecondLeft || attempts.length < 4) throw new Error('busy');
        throw new DomainError('AI_DRAFT_SOURCE_INVALID', 409, 'No longer valid');
      },
    ],
  });
  const chat = await buildOpenChat(database);
  const first = clock.during(channels.sendMessage(textFor(chat, 'first')));
  await expect(first).rejects.toMatchObject({ code: 'SENT_BUT_NOT_RECORDED' });
  await clock.during(channels.sendMessage(textFor(chat, 'second')));
  hasSecondLeft = true;
  await clock.until(() => !queue.hasPendingSend(chat.id));
  const pauses = attempts.slice(1).map((time, index) => time - (attempts[index] ?? 0));
  expect(pauses.findIndex((pause, index) => pause < Math.min(60_000, 1000 * 2 ** index))).toBe(-1);
  expect(done).toEqual(['first', 'second']);
});
