/*
 * Kills a real server process at a chosen step of a send, then starts a queue on the files it left
 * and counts what leaves. The child writes `left.txt`, the database and the queue file into one
 * folder, and the test opens the same folder after the kill. Departures before the kill are read
 * from `left.txt`, those after it are counted by the `at` hook.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'vitest';
import { startSendQueue } from '../../../test/builders/send-queue.ts';
import { storedChats, storedMessages } from '../../../test/builders/stored-chats.ts';
import { ManualClock } from '../../../test/stand-ins/manual-clock.ts';
import { documentRepository } from '../../db/documents/document-repository.ts';
import { openDatabase } from '../../db/open-database.ts';

const program = join(import.meta.dirname, '../../../test/stand-ins/interrupted-send.ts');

/** Runs a server up to the step and kills it there. */
async function killAt(step: string, folder: string): Promise<void> {
  const server = spawn(process.execPath, [program, folder, step], { stdio: ['ignore', 'pipe', 'inherit'] });
  // Listening starts before the kill, so that the exit can't be missed.
  const ended = once(server, 'exit');
  // The first output tells that the step is reached. A server that ends before it wins the race
  // instead, so the test doesn't hang.
  await Promise.race([once(server.stdout, 'data'), ended]);
  server.kill('SIGKILL');
  const [, signal] = await ended;
  // A process that ended by itself has no signal, and its orderly end would prove nothing about a
  // kill.
  if (signal !== 'SIGKILL') throw new Error('The server ended by itself');
}

// Only the embedded database dies with its server.
test.concurrent.for([
  // the step, how often the message had left, how often it leaves after the restart, and what its row says then
  ['queued', 0, 1, 'accepted'],
  // A trade document leaves only while the request that sends it lasts.
  ['document', 0, 0, 'unknown'],
  ['checked', 0, 0, 'unknown'],
  ['stored', 0, 0, 'unknown'],
  ['delivered', 1, 0, 'unknown'],
  ['answered', 1, 0, 'accepted'],
  ['accounted', 1, 0, 'accepted'],
] as const)(
  'a server killed with a message "%s" neither repeats nor loses it',
  async (row, { expect, onTestFinished }) => {
    const [step, leftBefore, leavesAgain, status] = row;
    const folder = await mkdtemp(join(tmpdir(), 'killed-server-'));
    onTestFinished(() => rm(folder, { recursive: true }));
    await killAt(step, folder);
    // A missing file means that nothing had left.
    const left = await readFile(join(folder, 'left.txt'), 'utf8').catch(() => '');
    expect(left).toBe('left\n'.repeat(leftBefore));

    const embeddedDbPath = join(folder, 'database');
    const database = await openDatabase({ databaseClient: 'embedded', embeddedDbPath });
    const clock = new ManualClock();
    let leaving = 0;
    const { queue, repository } = await startSendQueue(database, {
      clock,
      path: join(folder, 'send-queue.json'),
      at: (reached) => {
        if (reached === 'delivered') leaving++;
      },
    });
    // A minute passes in steps of a second, so that timers set by earlier ones get their turn and
    // a wrongful repeat has time to show.
    for (let second = 0; second < 60; second++) await clock.pass(1000);
    const owner = (await repository.accountsOfAllOwners())[0]?.ownerUserId ?? '';
    await clock.until(async () => (await queue.status(owner)).queued === 0);
    await clock.during(queue.close());
    const [conversation] = await storedChats(repository);
    const messages = await storedMessages(repository, conversation?.id ?? '');
    // Exactly one row may carry a client id: none would be a lost message, two a repeated one.
    expect(messages.filter(({ clientMessageId }) => clientMessageId)).toMatchObject([{ status }]);
    expect(leaving).toBe(leavesAgain);
    const documents = await documentRepository(database).list(owner);
    expect(documents.map((document) => document.status)).toEqual(step === 'document' ? ['uncertain'] : []);
    await database.close();
  },
);
