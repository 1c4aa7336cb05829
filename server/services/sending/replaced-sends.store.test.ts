/*
 * Restores over a data root whose send queue still holds messages, and checks what the next start
 * makes of them. Each test leaves a queue file in the old root, lets `keepReplacedSends` carry it
 * into the new one, and starts a queue on the new path. `takeReplacedSends` then decides what
 * becomes of each job. The order matters: the old queue must be closed before the replacement, and
 * the replacement done before the next start. Old and new queues share one database, so the first
 * test deletes rows to make it look older than the queue.
 */
import { mkdtemp, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { writeFiles } from '../../../test/builders/data-root.ts';
import { buildOpenChat, startSendQueue, textFor } from '../../../test/builders/send-queue.ts';
import { storedMessages } from '../../../test/builders/stored-chats.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { ManualClock } from '../../../test/stand-ins/manual-clock.ts';
import type { DataContext } from '../../../tools/data-safety/data-context.ts';
import { keepReplacedSends } from '../../../tools/data-safety/restored-queue.ts';

const database = await testDatabase();
const queueName = '.data/config/send-queue.json';

/** A data root that a restore is about to replace, and the new one with what it brings along. */
async function buildRoots() {
  const folder = await mkdtemp(join(tmpdir(), 'replaced-sends-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const [dataRoot, incoming] = [join(folder, 'old'), join(folder, 'new')];
  const replace = () =>
    keepReplacedSends({ dataRoot, log: () => {} } as Partial<DataContext> as DataContext, incoming);
  // `path` is where the queue of the new root keeps its own file. The replaced one is looked for
  // in the folder `replaced-sends` beside it.
  return { dataRoot, incoming, replace, path: join(incoming, queueName) };
}

test('what waited when the data was replaced is for the user to decide on, and leaves once', async () => {
  const { dataRoot, incoming, replace, path } = await buildRoots();
  const clock = new ManualClock();
  let isLeaving = false;
  // Once a message has reached `delivered`, no later step of this queue comes to an end. The first
  // text thus stays without an outcome, as if the program had stopped between the channel's call
  // and its answer.
  const former = await startSendQueue(database, {
    path: join(dataRoot, queueName),
    clock,
    at: (step) => {
      isLeaving ||= step === 'delivered';
      return isLeaving ? new Promise(() => {}) : undefined;
    },
  });
  const { repository } = former;
  const chat = await buildOpenChat(database);
  const [offline, removed] = [await buildOpenChat(database), await buildOpenChat(database)];
  // A message for an account that is not connected waits in the queue, so these two are still
  // unsent when the data are replaced.
  for (const { accountId } of [offline, removed]) {
    await repository.updateAccountStatus(accountId, 'reconnecting');
  }
  const { body: caption, ...target } = textFor(offline, 'Our price');
  const file = { kind: 'file', fileName: 'price.pdf', mimeType: 'application/pdf' } as const;
  const price = { ...target, ...file, caption, buffer: Buffer.from('USD 120') };
  // Closing the queue leaves these sends without success, so their rejections are gathered here
  // rather than left unhandled.
  const answers = Promise.allSettled([
    former.channels.sendMessage(textFor(chat, 'Perhaps with them')),
    former.channels.sendMedia(price),
    former.channels.sendMessage(textFor(removed, 'To nobody')),
  ]);
  // Closing earlier could miss the case: the first message must be on its way and the other two
  // must be waiting.
  await clock.until(() => isLeaving && [offline, removed].every(({ id }) => former.queue.hasPendingSend(id)));
  await clock.during(former.queue.close());
  await answers;

  // The restored data are older than the messages and one of the chats.
  await database.query('DELETE FROM messages WHERE conversation_id = $1', [chat.id]);
  // With its conversation gone, `take` finds no chat for this job. It becomes `failed` with
  // `canResend: false`, since there is nowhere left to send it.
  await database.query('DELETE FROM conversations WHERE id = $1', [removed.id]);
  // The account is connected again, so nothing but the queue's own decision holds the file back.
  await repository.updateAccountStatus(offline.accountId, 'connected');
  await replace();
  const received: unknown[] = [];
  const at = (step: string, command: object) => {
    if (step === 'delivered') received.push(command);
  };
  const statusesOf = async ({ queue }: typeof former) => {
    const states = [];
    for (const { accountId } of [chat, offline, removed]) {
      const owner = (await repository.accountOfAnyOwner(accountId))?.ownerUserId ?? '';
      const { queued, failed } = await queue.status(owner);
      states.push([queued, ...failed.map(({ state, reason, canResend }) => [state, reason, canResend])]);
    }
    return states;
  };
  // One row for each chat, in the order chat, offline, removed: first the number of queued jobs,
  // then the retained ones. The first was under way and is in doubt, the second was still `queued`
  // and counts as failed.
  const expected = [
    [0, ['unknown', '发送状态未确认，请人工核对', true]],
    [0, ['failed', '发送失败，可重试', true]],
    [0, ['failed', '账号或会话不存在', false]],
  ];
  // The first start takes the jobs from the replaced queue, the second finds them in the queue's
  // own file. Equal results show that they were saved and not taken up twice.
  for (const _ of ['first', 'second']) {
    const started = await startSendQueue(database, { path, at });
    expect(await statusesOf(started)).toEqual(expected);
    await started.queue.close();
  }
  expect(await readdir(join(incoming, '.data/config'))).not.toContain('replaced-sends');
  expect(await storedMessages(repository, chat.id)).toMatchObject([{ status: 'unknown' }]);
  expect(await storedMessages(repository, offline.id)).toMatchObject([{ status: 'failed' }]);

  const { queue, channels } = await startSendQueue(database, { path, at });
  // A page that asks for it again, as after a lost answer, sends nothing.
  await expect(channels.sendMedia(price)).rejects.toMatchObject({ code: 'MESSAGE_ALREADY_FAILED' });
  // Covers both starts above as well as the repeated request, because they all report to the same
  // list.
  expect(received).toEqual([]);
  const owner = (await repository.accountOfAnyOwner(offline.accountId))?.ownerUserId ?? '';
  await queue.retry(owner, `${price.accountId}:${price.clientMessageId}`);
  await expect.poll(() => queue.status(owner)).toMatchObject({ queued: 0, failed: [] });
  // The match includes `buffer`, so the attachment's bytes have come along from the old root too.
  expect(received).toEqual([expect.objectContaining(price)]);
  await queue.close();
});

test('a queue that can’t be read keeps no restored program from starting', async () => {
  const { dataRoot, replace, path } = await buildRoots();
  // The job has an id but no kind, command or state, so nothing could be sent or shown from it.
  writeFiles(dataRoot, { [queueName]: '{"version":2,"jobs":[{"id":"a:1"}]}' });
  await replace();
  const { queue } = await startSendQueue(database, { path });
  expect(await queue.status('owner')).toMatchObject({ queued: 0, failed: [] });
  await queue.close();
});

test('a message in doubt stays one, though it waited to be sent again', async () => {
  const { dataRoot, replace, path } = await buildRoots();
  const chat = await buildOpenChat(database);
  const command = textFor(chat);
  const id = `${command.accountId}:${command.clientMessageId}`;
  // `queued` alone would make the job `failed`, which invites a plain retry. `wasInDoubt`
  // outweighs it in `take`, so the job is parked as `unknown`.
  const facts = { owner: 'owner', createdAt: '2026-01-05T09:00:00.000Z', state: 'queued', wasInDoubt: true };
  const content = { version: 2, jobs: [{ id, kind: 'text', command, ...facts }] };
  writeFiles(dataRoot, { [queueName]: JSON.stringify(content) });
  await replace();
  const { queue } = await startSendQueue(database, { path });
  expect(await queue.status('owner')).toMatchObject({ queued: 0, failed: [{ id, state: 'unknown' }] });
  await queue.close();
});
