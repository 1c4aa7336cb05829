// The phone hands over 50,000 earlier messages. The last 5,000 may take at most 1.5 times as long as the first, with at
// most 1.3 times the memory, and whoever asks how far it has come gets an answer meanwhile.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { proto } from 'baileys';
import { createDatabase } from '../server/db/engine/database.ts';
import { migrate } from '../server/db/migrations/migrate.ts';
import { seed } from '../server/db/seeding/default-preferences.ts';
import { buildAccount } from '../test/builders/accounts.ts';
import { buildWhatsAppWeb } from '../test/builders/whatsapp-web.ts';
import { WhatsAppServer } from '../test/stand-ins/whatsapp/whatsapp-server.ts';

const TIME_LIMIT = 1.5;
const MEMORY_LIMIT = 1.3;
const ANSWER_LIMIT_MS = 1000;
const PAUSE_MS = 20;
const SETS = 10;
const MESSAGES = 5000;
const CHATS = 100;

setFlagsFromString('--expose-gc');
const collectGarbage: () => void = runInNewContext('gc');

const folder = mkdtempSync(join(tmpdir(), 'quorvel-history-'));
const database = await createDatabase({
  databaseClient: 'embedded',
  embeddedDbPath: join(folder, 'database'),
});
await migrate(database);
await seed(database);
const server = new WhatsAppServer();
const proxyUrl = await server.listen();
const { whatsAppWeb, history } = buildWhatsAppWeb(database, { proxyUrl, folder });
const { id } = await buildAccount(database, { riskAccepted: true });
const { code } = await whatsAppWeb.requestPairingCode(id, `+${server.number}`);
await server.device.typePairingCode(code);
while (whatsAppWeb.activeConnectionCount() === 0) await delay(20);
server.device.history({ syncType: 0, conversations: [] });
while (!(await history.status(id))?.missing) await delay(20);

const costs: { seconds: number; megabytes: number }[] = [];
let slowestAnswerMs = 0;
for (let set = 0; set < SETS; set++) {
  const start = process.cpuUsage();
  server.device.history(historySet(set));
  for (let stored = 0; stored < (set + 1) * MESSAGES; ) {
    // A request waits for its turn first, like this timer.
    const askedAt = performance.now();
    await delay(PAUSE_MS);
    stored = (await history.status(id))?.messages ?? 0;
    slowestAnswerMs = Math.max(slowestAnswerMs, performance.now() - askedAt - PAUSE_MS);
  }
  // The processor's time does not depend on what else the machine does.
  const { user, system } = process.cpuUsage(start);
  collectGarbage();
  const { heapUsed, external } = process.memoryUsage();
  costs.push({ seconds: (user + system) / 1e6, megabytes: (heapUsed + external) / 1e6 });
}
await whatsAppWeb.shutdown();
await database.close();
server.close();
rmSync(folder, { recursive: true });

const [first, last] = [costs[0], costs.at(-1)];
const timeRatio = (last?.seconds ?? 0) / (first?.seconds ?? 0);
const memoryRatio = (last?.megabytes ?? 0) / (first?.megabytes ?? 0);
console.log(
  `The first ${MESSAGES} messages: ${first?.seconds.toFixed(1)} s, ${first?.megabytes.toFixed(0)} MB. The last of ${SETS * MESSAGES}: ${last?.seconds.toFixed(1)} s, ${last?.megabytes.toFixed(0)} MB. Ratios ${timeRatio.toFixed(2)}, at most ${TIME_LIMIT}, and ${memoryRatio.toFixed(2)}, at most ${MEMORY_LIMIT}. Slowest status: ${slowestAnswerMs.toFixed(1)} ms.`,
);
const isFine = timeRatio <= TIME_LIMIT && memoryRatio <= MEMORY_LIMIT && slowestAnswerMs <= ANSWER_LIMIT_MS;
process.exit(isFine ? 0 : 1);

function historySet(set: number): proto.IHistorySync {
  const perChat = MESSAGES / CHATS;
  return {
    syncType: proto.HistorySync.HistorySyncType.FULL,
    conversations: Array.from({ length: CHATS }, (_, chat) => {
      const remoteJid = `55119${String(chat).padStart(8, '0')}@s.whatsapp.net`;
      return {
        id: remoteJid,
        name: `Buyer ${chat}`,
        messages: Array.from({ length: perChat }, (_, index) => ({
          message: {
            key: { id: `${set}-${chat}-${index}`, remoteJid, fromMe: index % 2 === 0 },
            messageTimestamp: 1_767_225_600 - set * 100_000 - index * 60,
            status: 3,
            message: { conversation: 'Please send your best price. '.repeat(4) },
          },
        })),
      };
    }),
  };
}
