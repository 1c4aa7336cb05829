// A phone exports chats of years. Ten times the chat costs at most 12 times the time, from the upload to the last stored
// message, and other requests are answered meanwhile. A ZIP needs no more memory than its upload, the content that it
// declares and one entry.
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import express from 'express';
import { pino } from 'pino';
import { migrate } from '../server/db/migrations/migrate.ts';
import { openDatabase } from '../server/db/open-database.ts';
import { Repository } from '../server/db/repository.ts';
import { phoneHistoryRoutes } from '../server/routes/history/history-import.ts';
import { PhoneHistoryService } from '../server/services/history/import/import-service.ts';
import { historyArchive } from '../server/services/history/import/read-archive.ts';
import { MediaStorageService } from '../server/services/messages/media-storage.ts';
import type { HistoryImportBatch, HistoryImportPreview } from '../shared/history/history-records.ts';
import { buildAccount } from '../test/builders/accounts.ts';
import { buildZip } from '../test/builders/chat-export.ts';

const MB = 1024 * 1024;
const RATIO_LIMIT = 12;
const WAIT_LIMIT_MS = 2000;

/**
 * The elements are awaited one after the other. Memory comes first, before the database and the
 * server of the second comparison exist, whose buffers would count in it.
 */
const isWithinLimits = [await measureMemory(), await compareSizes()];
// The server of the second comparison still listens and would keep the process alive, so it is
// ended here.
process.exit(isWithinLimits.includes(false) ? 1 : 0);

/** A chat of that many bytes at most. */
function chatText(bytes: number): string {
  const start = Date.UTC(2020, 0, 1);
  const lines: string[] = [];
  for (let size = 0, count = 0; ; count++) {
    // For count 1 the time is 2020-01-01T00:01:01.000Z, and the line starts with [2020/01/01,
    // 00:01:01] Ana. Counts that 3 divides, 0 among them, are by Li Wei.
    const [day, time] = new Date(start + count * 61_000).toISOString().split('T');
    const stamp = `${day?.replaceAll('-', '/')}, ${time?.slice(0, 8)}`;
    const line = `[${stamp}] ${count % 3 ? 'Ana' : 'Li Wei'}: Please send your best price for ${count} pieces`;
    // The 1 is for the line break. All characters are ASCII, so the length of a line is its number
    // of bytes.
    size += line.length + 1;
    if (size > bytes) return lines.join('\n');
    lines.push(line);
  }
}

async function measureMemory(): Promise<boolean> {
  const upload = await buildUpload();
  await forgetGarbage();
  // The upload is in memory already and must count too, so its size is taken off the starting
  // value. With 130 MB in buffers and an upload of 30 MB the start is 100 MB, and a later 230 MB
  // give a peak of 130 MB.
  const before = process.memoryUsage().arrayBuffers - upload.length;
  let peak = 0;
  const watch = setInterval(() => {
    peak = Math.max(peak, process.memoryUsage().arrayBuffers - before);
  }, 1);
  await historyArchive(upload, 'chat.zip');
  clearInterval(watch);
  // Four times 20 MB and 19 MB are the 99 MB of content; the largest entry has 20 MB.
  const limit = upload.length + 99 * MB + 20 * MB;
  const figures = [peak, limit, upload.length].map((bytes) => `${(bytes / MB).toFixed(0)} MB`);
  console.log(`Reading a ZIP of ${figures[2]} with 99 MB in it: ${figures[0]}, at most ${figures[1]}.`);
  return peak <= limit;
}

/** What the archive was made of would otherwise be freed while it is read, and hide what that takes. */
async function forgetGarbage(): Promise<void> {
  // The flag takes effect in contexts made after it, so gc is fetched from a new one. The pauses
  // let the event loop run between the collections.
  setFlagsFromString('--expose-gc');
  for (let round = 0; round < 3; round++) {
    runInNewContext('gc')();
    await setTimeout(100);
  }
}

/** Four files of 20 MB and a chat of 19 MB. */
function buildUpload(): Promise<Buffer> {
  const film = Buffer.alloc(20 * MB);
  // Of each 1,024 bytes 300 are random and the others zero, so that compression can save about 70
  // % and hardly more.
  for (let offset = 0; offset < film.length; offset += 1024) randomBytes(300).copy(film, offset);
  const chat = Buffer.alloc(19 * MB, ' ');
  chat.write(chatText(chat.length));
  return buildZip({ 'chat.txt': chat, 1: film, 2: film, 3: film, 4: film });
}

async function compareSizes(): Promise<boolean> {
  const folder = mkdtempSync(join(tmpdir(), 'chat-import-'));
  const database = await openDatabase({
    databaseClient: 'embedded',
    embeddedDbPath: join(folder, 'database'),
  });
  await migrate(database);
  const { id: accountId, ownerUserId } = await buildAccount(database);
  const repository = new Repository(database);
  const phoneHistory = new PhoneHistoryService({
    database,
    repository,
    media: new MediaStorageService(join(folder, 'media')),
    logger: pino({ enabled: false }),
    path: join(folder, 'batches.json'),
    now: Date.now,
  });
  const app = express().use(express.json(), (request, _response, next) => {
    request.crmIdentity = { userId: ownerUserId ?? '', authVersion: 1 };
    next();
  });
  app.get('/accounts', async (_request, response) => {
    response.json(await repository.accountsOfAllOwners());
  });
  app.use('/imports', phoneHistoryRoutes({ phoneHistory, repository, publish: () => {} }));
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  const server = createServer(app).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  // A chat goes as plain bytes, which the JSON parser passes over; an object goes as JSON. An
  // answer that is not ok throws with its text and so ends the benchmark.
  async function post<Answer>(path: string, body: object | string): Promise<Answer> {
    const isText = typeof body === 'string';
    const response = await fetch(`${url}/imports${path}`, {
      method: 'POST',
      headers: {
        'content-type': isText ? 'application/octet-stream' : 'application/json',
        'x-file-name': 'chat.txt',
      },
      body: isText ? body : JSON.stringify(body),
    });
    if (!response.ok) throw new Error(await response.text());
    return (await response.json()) as Answer;
  }

  async function importChat(chat: string): Promise<number> {
    const start = performance.now();
    const query = `accountId=${accountId}&timeZone=Asia/Shanghai`;
    // The answer to the upload holds the previewId that the three later requests need, so they
    // can't run side by side. The selfName among them has to be one of the two names that chatText
    // writes.
    const { previewId, messageCount } = await post<HistoryImportPreview>(`/file?${query}`, chat);
    const read = performance.now();
    await post('/identity', { previewId, selfName: 'Li Wei' });
    await post('/mapping', { previewId, targetConversationId: null });
    const { imported, duplicates } = await post<HistoryImportBatch>('', { accountId, previewId });
    const end = performance.now();
    console.log(
      `${messageCount} messages: read in ${seconds(read - start)}, ${imported} stored and ${duplicates} skipped in ${seconds(end - read)}.`,
    );
    return end - start;
  }

  let longestWait = 0;
  let isDone = false;
  async function askMeanwhile(): Promise<void> {
    // Runs beside the imports until isDone is set. Whatever blocks the event loop for long shows
    // as a long wait of the request under way.
    while (!isDone) {
      const start = performance.now();
      await (await fetch(`${url}/accounts`)).json();
      longestWait = Math.max(longestWait, performance.now() - start);
      await setTimeout(20);
    }
  }

  // Both texts are made before the asking starts, since making them blocks the event loop and
  // would count as a wait. The long chat begins with the very lines of the short one.
  const [short, long] = [chatText(2 * MB), chatText(20 * MB)];
  const asking = askMeanwhile();
  const ratios: number[] = [];
  // The second time everything is there already.
  for (let round = 0; round < 2; round++) {
    const shortTime = await importChat(short);
    ratios.push((await importChat(long)) / shortTime);
  }
  isDone = true;
  // The last request has to end before the database that it reads is closed.
  await asking;
  await database.close();
  rmSync(folder, { recursive: true });
  console.log(
    `20 MB take ${ratios.map((ratio) => ratio.toFixed(1)).join(' and ')} times as long as 2 MB, at most ${RATIO_LIMIT}. Another request waited ${seconds(longestWait)} at most, allowed are ${seconds(WAIT_LIMIT_MS)}.`,
  );
  // The worse of the two rounds counts, not their mean.
  return Math.max(...ratios) <= RATIO_LIMIT && longestWait <= WAIT_LIMIT_MS;
}

function seconds(ms: number): string {
  return `${(ms / 1000).toFixed(1)} s`;
}
