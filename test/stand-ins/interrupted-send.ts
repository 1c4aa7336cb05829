// A server that stops in the middle of a send and says so, for a test to kill it there. Arguments: its folder, and the
// step; "queued" and "document" wait for their turn, "accounted" has left and is being recorded.
import { appendFileSync } from 'node:fs';
import { join } from 'node:path';
import { migrate } from '../../server/db/migrations/migrate.ts';
import { openDatabase } from '../../server/db/open-database.ts';
import { buildDocumentCustomer } from '../builders/documents.ts';
import { buildMessage } from '../builders/messages.ts';
import { buildOpenChat, startSendQueue, textFor } from '../builders/send-queue.ts';

const [folder = '', lastStep] = process.argv.slice(2);
const embeddedDbPath = join(folder, 'database');
const database = await openDatabase({ databaseClient: 'embedded', embeddedDbPath });
await migrate(database);
const chat = await buildOpenChat(database);
const waits = lastStep === 'queued' || lastStep === 'document';
if (waits) await buildMessage(database, chat, { direction: 'outbound' });

const { owner, documents, create } = await buildDocumentCustomer(database, chat);

const { queue } = await startSendQueue(database, {
  documents,
  path: join(folder, 'send-queue.json'),
  delayMs: 3_600_000,
  publish(type) {
    // Said of a message that has to wait, once the file holds it.
    if (type === 'sending.queued') stop();
  },
  at(step) {
    if (step === 'delivered') appendFileSync(join(folder, 'left.txt'), 'left\n');
    return step === lastStep ? stop() : undefined;
  },
  afterSend: [stop],
});
const command = textFor(chat);
if (lastStep === 'document') {
  const { id } = await create('PL');
  documents.beginSend(id);
  await documents.claimSend(owner, id, '2026-07-01');
  command.clientMessageId = id;
}
void queue.send({ kind: 'text', command });

function stop(): Promise<never> {
  // Nothing else keeps the process until it is killed.
  setInterval(() => {}, 60_000);
  console.log('stopped');
  // Nothing else would hold the process until it is killed.
  return new Promise(() => setInterval(() => {}, 60_000));
}
