// A server whose messages to Meta each stop at another step, so that a test can kill it there. It tells its parent which
// have come so far. Arguments: a folder for database and queue, the port of the Graph API, and what it knows.
import { join } from 'node:path';
import { migrate } from '../../server/db/migrations/migrate.ts';
import { openDatabase } from '../../server/db/open-database.ts';
import { buildMessage } from '../builders/messages.ts';
import { buildMetaChannel, buildMetaChat, buildMetaNumber } from '../builders/meta-channel.ts';
import { startSendQueue, textFor } from '../builders/send-queue.ts';

// On a busy machine a request must not run into its time limit: it would stop at no step.
AbortSignal.timeout = () => new AbortController().signal;

const [folder = '', graphPort, graph = ''] = process.argv.slice(2);
const database = await openDatabase({ databaseClient: 'embedded', embeddedDbPath: join(folder, 'database') });
await migrate(database);
const { accountId } = await buildMetaNumber(database, JSON.parse(graph));
const { meta } = buildMetaChannel(database, Number(graphPort));
await meta.connect(accountId);

/** Never ends for the message of that name. */
function stopAt(step: string, { body }: { body: string }): Promise<void> | undefined {
  if (body !== step) return undefined;
  process.send?.(step);
  return new Promise(() => {});
}

const sendMessage = meta.sendMessage.bind(meta);
meta.sendMessage = async (command) => {
  await stopAt('checked', command);
  return sendMessage({
    ...command,
    prepareReceptionSend: async () => {
      await stopAt('stored', command);
      return () => {};
    },
    onReceipt: async (receipt) => {
      await command.onReceipt?.(receipt);
      await stopAt('answered', command);
    },
  });
};

const { channels } = await startSendQueue(database, {
  provider: meta,
  path: join(folder, 'send-queue.json'),
  afterSend: [
    async (_send, message) => {
      await stopAt('accounted', message);
      return message;
    },
  ],
});
// The Graph API keeps "delivered" waiting. The last one finds no free lane, and waits in the file.
for (const body of ['accounted', 'checked', 'stored', 'delivered', 'answered', 'queued']) {
  const chat = await buildMetaChat(database, accountId);
  await buildMessage(database, chat);
  void channels.sendMessage(textFor(chat, body));
}
