import { mkdtemp, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { buildMessage } from '../../../test/builders/messages.ts';
import { buildOpenChat, startSendQueue, textFor } from '../../../test/builders/send-queue.ts';
import { storedMessages } from '../../../test/builders/stored-chats.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { BreakableDatabase } from '../../../test/stand-ins/breakable-database.ts';
import { ManualClock } from '../../../test/stand-ins/manual-clock.ts';

const database = await testDatabase();

const recording = { code: 'SENT_BUT_NOT_RECORDED', httpStatus: 503 };

test('a database that is away loses no send, and is not asked without pause', async () => {
  const connection = new BreakableDatabase(database);
  const chat = await buildOpenChat(database);
  const resting = await buildOpenChat(database, chat.accountId);
  await buildMessage(database, resting, { direction: 'outbound' });
  const clock = new ManualClock();
  const left: string[] = [];
  const { queue, channels, repository, events } = await startSendQueue(connection, {
    clock,
    delayMs: 3_600_000,
    at: (step, command) => {
      if (step === 'delivered' && 'body' in command) left.push(command.body);
      if (step === 'answered') connection.isBroken = true;
    },
  });
  const owner = (await repository.accountOfAnyOwner(chat.accountId))?.ownerUserId ?? '';
  const waiting = channels.sendMessage(textFor(resting, 'waiting'));
  const inDoubt = expect(waiting).rejects.toMatchObject({ code: 'SEND_UNKNOWN', httpStatus: 503 });
  await expect.poll(() => events).toMatchObject([{ type: 'sending.queued' }]);
  const sent = channels.sendMessage(textFor(chat, 'sent'));
  await expect(clock.during(sent)).rejects.toMatchObject(recording);
  await clock.during(inDoubt);

  connection.requests = 0;
  for (let second = 0; second < 60; second++) await clock.pass(1000);
  expect(connection.requests).toBeLessThan(100);

  connection.isBroken = false;
  await clock.pass(60_000);
  await clock.until(async () => (await queue.status(owner)).queued === 0);
  expect((await queue.status(owner)).failed).toMatchObject([{ body: 'waiting', state: 'unknown' }]);
  expect(await storedMessages(repository, chat.id)).toMatchObject([{ body: 'sent', status: 'accepted' }]);
  expect(left).toEqual(['sent']);
});

test('a database that is away for a moment puts no waiting message in doubt', async () => {
  const connection = new BreakableDatabase(database);
  const chat = await buildOpenChat(database);
  await buildMessage(database, chat, { direction: 'outbound' });
  const clock = new ManualClock();
  const { channels, events } = await startSendQueue(connection, { clock, delayMs: 30_000 });
  const waiting = channels.sendMessage(textFor(chat));
  await expect.poll(() => events).toMatchObject([{ type: 'sending.queued' }]);
  connection.isBroken = true;
  for (let second = 0; second < 5; second++) await clock.pass(1000);
  connection.isBroken = false;
  expect(await clock.during(waiting)).toMatchObject({ status: 'accepted' });
});

test('a full disk loses no send, and is not written without pause', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'full-disk-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const config = join(folder, 'config');
  const path = join(config, 'send-queue.json');
  const clock = new ManualClock();
  const failures: string[] = [];
  const left: string[] = [];
  const { queue, channels, repository } = await startSendQueue(database, {
    clock,
    path,
    logger: { warn: ({ event }: { event: string }) => failures.push(event) },
    at: async (step, command) => {
      if (step !== 'delivered' || !('body' in command)) return;
      left.push(command.body);
      // Nothing can be written to a folder that is none.
      if (command.body === 'sent') await rename(config, `${config}.away`).then(() => writeFile(config, ''));
    },
  });
  const chat = await buildOpenChat(database);
  const owner = (await repository.accountOfAnyOwner(chat.accountId))?.ownerUserId ?? '';
  await expect(clock.during(channels.sendMessage(textFor(chat, 'sent')))).rejects.toMatchObject(recording);
  await expect(clock.during(channels.sendMessage(textFor(chat, 'refused')))).rejects.toThrow('EEXIST');
  // What the user decides now must not be half done: the next start would not find the message any more.
  const held = (await queue.status(owner)).failed.find(({ body }) => body === 'refused')?.id ?? '';
  await expect(queue.retry(owner, held, 'resend')).rejects.toThrow('EEXIST');
  expect((await storedMessages(repository, chat.id)).at(-1)).toMatchObject({
    body: 'refused',
    status: 'unknown',
  });

  failures.length = 0;
  for (let second = 0; second < 60; second++) await clock.pass(1000);
  expect(failures.length).toBeLessThan(10);

  await rm(config);
  await rename(`${config}.away`, config);
  await clock.pass(60_000);
  await clock.until(async () => (await queue.status(owner)).queued === 0);
  const { failed } = await queue.status(owner);
  expect(failed).toMatchObject([{ body: 'refused', state: 'unknown' }]);
  const written = JSON.parse(await readFile(path, 'utf8'));
  expect(written.jobs).toEqual([]);
  expect(written.failed).toContainEqual(expect.objectContaining({ owner, state: 'unknown' }));

  await queue.retry(owner, failed[0]?.id ?? '', 'resend');
  await clock.until(() => left.length === 2);
  expect(left).toEqual(['sent', 'refused']);
  await clock.during(queue.close());
});
