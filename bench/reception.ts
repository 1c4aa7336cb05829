// A look for jobs that are due takes at most twice as long with 50,000 finished ones as with 50, and what a reply rests on
// is gathered in a chat of 20,000 messages in at most three times the time of one of 200.
import { randomUUID } from 'node:crypto';
import { bindStores } from '../server/db/bind-stores.ts';
import { customerRequirements } from '../server/db/crm/customer-requirements-repository.ts';
import type { Database } from '../server/db/engine/database.ts';
import { knowledgeRepository } from '../server/db/knowledge/knowledge-repository.ts';
import { migrate } from '../server/db/migrations/migrate.ts';
import { receptionRepository } from '../server/db/reception/reception-repository.ts';
import { ProductImageStore } from '../server/services/products/product-image-store.ts';
import { ReceptionCore } from '../server/services/reception/core.ts';
import { buildReceptionContext } from '../server/services/reception/decision/context.ts';
import { ReceptionTick } from '../server/services/reception/tick.ts';
import type { ReceptionJob } from '../shared/reception/reception-records.ts';
import { buildAccount } from '../test/builders/accounts.ts';
import { buildContact } from '../test/builders/contacts.ts';
import { buildConversation } from '../test/builders/conversations.ts';
import { serverRoutes } from '../test/builders/server-routes.ts';
import { systemClock } from '../tools/clock.ts';
import { onEveryEngine } from './every-engine.ts';
import { median } from './median.ts';

const ROUNDS = 25;
let isWithinLimits = true;

async function duration(work: () => Promise<unknown>): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const start = performance.now();
    await work();
    times.push(performance.now() - start);
  }
  return median(times);
}

function report(subject: string, few: number, many: number, limit: number): void {
  const ratio = many / few;
  if (ratio > limit) isWithinLimits = false;
  const times = `${few.toFixed(2)} ms and ${many.toFixed(2)} ms`;
  console.log(`${subject}: ${times}. Ratio ${ratio.toFixed(1)}, at most ${limit}.`);
}

async function addFinishedJobs(database: Database, owner: string, count: number): Promise<void> {
  const day = new Date().toISOString();
  const data = JSON.stringify({ status: 'sent', messageIds: [], reply: 'Thank you for your message.' });
  for (let first = 0; first < count; first += 1000) {
    const rows = Array.from(
      { length: Math.min(1000, count - first) },
      () => `('${randomUUID()}', $1, 'a', 'c', 'sent', $2, $3)`,
    );
    await database.query(
      `INSERT INTO reception_jobs (id, owner_id, account_id, conversation_id, status, updated_at, data_json)
       VALUES ${rows.join(', ')}`,
      [owner, day, data],
    );
  }
}

await onEveryEngine(async (engine, open) => {
  const database = await open('reception');
  await migrate(database);
  const server = await serverRoutes(database);
  const core = new ReceptionCore({
    ...server,
    store: receptionRepository(database),
    knowledge: knowledgeRepository(database),
    requirements: bindStores(database, customerRequirements),
    productImages: new ProductImageStore(''),
    clock: systemClock,
    stopAutoChat: async () => {},
  });
  const owner = randomUUID();
  const { id: accountId } = await buildAccount(database, { ownerUserId: owner });

  const tick = new ReceptionTick(core);
  await addFinishedJobs(database, owner, 50);
  const fewJobs = await duration(() => tick.run());
  await addFinishedJobs(database, owner, 49_950);
  report(`${engine}, a look at 50 and 50,000 jobs`, fewJobs, await duration(() => tick.run()), 2);

  const gather = async (messages: number) => {
    const { id: conversationId } = await buildConversation(
      database,
      await buildContact(database, { accountId }),
    );
    for (let first = 0; first < messages; first += 1000) {
      const rows = Array.from({ length: Math.min(1000, messages - first) }, (_, index) => {
        const time = new Date(Date.UTC(2026, 0, 1) + (first + index) * 1000).toISOString();
        const at = database.kind === 'mysql' ? time.slice(0, -1).replace('T', ' ') : time;
        return `('${randomUUID()}', $1, $2, 'inbound', 'text', 'Your price for 500 pcs?', 'delivered', '${at}', '${at}')`;
      });
      await database.query(
        `INSERT INTO messages (id, account_id, conversation_id, direction, message_type, body, status, occurred_at, created_at)
         VALUES ${rows.join(', ')}`,
        [accountId, conversationId],
      );
    }
    const job = { id: 'live-1', owner, accountId, conversationId } as ReceptionJob;
    return duration(() => buildReceptionContext(core.needs, job));
  };
  report(`${engine}, a chat of 200 and 20,000 messages`, await gather(200), await gather(20_000), 3);
  await database.close();
});
process.exit(isWithinLimits ? 0 : 1);
