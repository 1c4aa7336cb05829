// A server that stops in the middle of a send and says so, for a test to kill it there. Arguments: its folder, and the
// step; "queued" waits for its turn, "accounted" has left and is being recorded.
import { appendFileSync } from 'node:fs';
import { join } from 'node:path';
import { migrate } from '../../server/db/migrations/migrate.ts';
import { openDatabase } from '../../server/db/open-database.ts';
import { buildMessage } from '../builders/messages.ts';
import { buildOpenChat, startSendQueue, textFor } from '../builders/send-queue.ts';

const [folder = '', lastStep] = process.argv.slice(2);
const embeddedDbPath = join(folder, 'database');
const database = await openDatabase({ databaseClient: 'embedded', embeddedDbPath });
await migrate(database);
const chat = await buildOpenChat(database);
if (lastStep === 'queued') await buildMessage(database, chat, { direction: 'outbound' });

const { queue } = await startSendQueue(database, {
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
void queue.send({ kind: 'text', command: textFor(chat) });

function stop(): Promise<never> {
  // Nothing else keeps the process until it is killed.
  setInterval(() => {}, 60_000);
  console.log('stopped');
  // Nothing else would hold the process until it is killed.
  return new Promise(() => setInterval(() => {}, 60_000));
}
