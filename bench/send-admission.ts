// What the send queue holds must not slow down the next message: a text costs at most twice as much beside 200 texts or
// four attachments of 25 MB, and ten texts at once write the queue's file at most three times.
import { mkdtempSync, rmSync, watch } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { channelAccounts } from '../server/db/accounts/channel-accounts.ts';
import { migrate } from '../server/db/migrations/migrate.ts';
import { openDatabase } from '../server/db/open-database.ts';
import type { OutgoingSend } from '../server/providers/channel-provider.ts';
import { MEDIA_UPLOAD_LIMIT_BYTES } from '../shared/messages/attachments.ts';
import type { Conversation } from '../shared/types.ts';
import { buildMessage } from '../test/builders/messages.ts';
import { buildOpenChat, startSendQueue, textFor } from '../test/builders/send-queue.ts';
import { median } from './median.ts';

const COST_LIMIT = 2;
const WRITE_LIMIT = 3;
const ROUNDS = 100;
const HOUR_MS = 3_600_000;

const folder = mkdtempSync(join(tmpdir(), 'send-admission-'));
const database = await openDatabase({ databaseClient: 'embedded', embeddedDbPath: join(folder, 'database') });
await migrate(database);
const isWithinLimits = [
  await compareCosts('200 texts', (chat) => textsFor(chat, 200)),
  await compareCosts('four attachments of 25 MB', (chat) => textsFor(chat, 4).map(withFile)),
  await countWrites(),
];
await database.close();
rmSync(folder, { recursive: true });
process.exit(isWithinLimits.includes(false) ? 1 : 0);

/** A queue whose conversations all rest for an hour. */
async function startQueue(name: string) {
  const path = join(folder, name, 'send-queue.json');
  let accepted = 0;
  let expected = { count: 0, reached: () => {} };
  const { queue } = await startSendQueue(database, {
    path,
    delayMs: HOUR_MS,
    publish(type) {
      if (type === 'sending.queued' && ++accepted === expected.count) expected.reached();
    },
  });

  /** Asks for all of them at once, and gives the ms until the file holds them. */
  async function accept(sends: OutgoingSend[]): Promise<number> {
    const start = performance.now();
    accepted = 0;
    await new Promise<void>((reached) => {
      expected = { count: sends.length, reached };
      for (const send of sends) queue.send(send).catch(() => {});
    });
    return performance.now() - start;
  }
  return { queue, accept, path };
}

/** Its account is offline, so that nothing but admissions is measured. */
async function buildRestingChat(): Promise<Conversation> {
  const chat = await buildOpenChat(database);
  await buildMessage(database, chat, { direction: 'outbound' });
  await channelAccounts.updateAccountStatus(database, chat.accountId, 'reconnecting');
  return chat;
}

function textsFor(chat: Conversation, count: number): OutgoingSend[] {
  return Array.from({ length: count }, () => ({ kind: 'text', command: textFor(chat) }));
}

function withFile({ command }: OutgoingSend): OutgoingSend {
  const file = { kind: 'file', fileName: 'film.zip', mimeType: 'application/zip', caption: '' } as const;
  return {
    kind: 'media',
    command: { ...command, ...file, buffer: Buffer.alloc(MEDIA_UPLOAD_LIMIT_BYTES, 'film') },
  };
}

async function compareCosts(
  others: string,
  waiting: (chat: Conversation) => OutgoingSend[],
): Promise<boolean> {
  const [empty, full] = [await startQueue(`without ${others}`), await startQueue(others)];
  await full.accept(waiting(await buildRestingChat()));
  const chat = await buildRestingChat();
  const costs = { empty: [] as number[], full: [] as number[] };
  for (let round = 0; round < ROUNDS; round++) {
    costs.empty.push(await empty.accept(textsFor(chat, 1)));
    await empty.queue.forgetAccount(chat.accountId);
    costs.full.push(await full.accept(textsFor(chat, 1)));
    await full.queue.forgetAccount(chat.accountId);
  }
  const [alone, beside] = [median(costs.empty), median(costs.full)];
  const ratio = beside / alone;
  console.log(
    `One text: ${alone.toFixed(1)} ms into an empty queue, ${beside.toFixed(1)} ms beside ${others}. Ratio ${ratio.toFixed(2)}, at most ${COST_LIMIT}.`,
  );
  return ratio <= COST_LIMIT;
}

async function countWrites(): Promise<boolean> {
  const { accept, path } = await startQueue('attachment');
  const chat = await buildRestingChat();
  await accept(textsFor(chat, 1).map(withFile));

  // Each write has a temporary file with a name of its own.
  const drafts = new Set<string>();
  const watcher = watch(dirname(path), (_event, name) => {
    if (name?.endsWith('.tmp')) drafts.add(name);
  });
  const duration = await accept(textsFor(chat, 10));
  await setTimeout(100);
  watcher.close();
  console.log(
    `Ten texts at once beside an attachment of 25 MB: ${drafts.size} writes of the file in ${duration.toFixed(0)} ms, at most ${WRITE_LIMIT}.`,
  );
  return drafts.size > 0 && drafts.size <= WRITE_LIMIT;
}
