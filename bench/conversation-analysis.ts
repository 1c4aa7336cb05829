// An analysis of a chat with ten times as many messages takes at most 12 times as long.
import { randomUUID } from 'node:crypto';
import { automationSettings } from '../server/db/automation/automation-settings.ts';
import { bindStores } from '../server/db/bind-stores.ts';
import { createDatabase } from '../server/db/engine/database.ts';
import { analysedMessages } from '../server/db/intelligence/analysed-messages.ts';
import { migrate } from '../server/db/migrations/migrate.ts';
import { ConversationIntelligenceService } from '../server/services/intelligence/intelligence-service.ts';
import { buildAccount } from '../test/builders/accounts.ts';
import { buildContact } from '../test/builders/contacts.ts';
import { buildConversation } from '../test/builders/conversations.ts';
import { serverRoutes } from '../test/builders/server-routes.ts';
import { median } from './median.ts';

const LIMIT = 12;
const FEW = 500;
const MANY = 5000;
const ROUNDS = 15;

const database = await createDatabase({ databaseClient: 'embedded', embeddedDbPath: 'memory://' });
await migrate(database);
/**
 * The stores named after the spread replace any of the same name in it.
 */
const intelligence = new ConversationIntelligenceService({
  ...(await serverRoutes(database)),
  messages: bindStores(database, analysedMessages),
  automation: bindStores(database, automationSettings),
});
const owner = randomUUID();
const { id: accountId } = await buildAccount(database, { ownerUserId: owner });

/** In which customer and seller write in turns; gives its id. */
async function chatOf(messages: number): Promise<string> {
  const { id } = await buildConversation(database, await buildContact(database, { accountId }));
  // Numbers start at 1 and the even ones are inbound, so the first message is outbound and 500
  // make 250 of each. now() stays the same throughout a statement, so all messages of a chat share
  // one time.
  await database.query(
    `INSERT INTO messages (id, account_id, conversation_id, direction, message_type, body, status, occurred_at, created_at)
     SELECT gen_random_uuid(), $1, $2, CASE WHEN number % 2 = 0 THEN 'inbound' ELSE 'outbound' END, 'text',
       repeat('What is your price for 500 pcs, and the delivery? ', 4), 'delivered', now(), now()
     FROM generate_series(1, ${messages}) number`,
    [accountId, id],
  );
  return id;
}

/** In ms. */
async function duration(conversation: string): Promise<number> {
  const start = performance.now();
  await intelligence.analyzeConversation(owner, conversation);
  return performance.now() - start;
}

/**
 * Both chats are there before the first measurement, so each analysis runs against the same 5,500
 * messages. The ratio then shows the length of the chat and not the size of the table.
 */
const [short, long] = [await chatOf(FEW), await chatOf(MANY)];
const times = { few: [] as number[], many: [] as number[] };
// In turns, so that a slow spell of the machine weighs on both. An odd number of rounds leaves one
// in the middle.
for (let round = 0; round < ROUNDS; round++) {
  times.few.push(await duration(short));
  times.many.push(await duration(long));
}
const [few, many] = [median(times.few), median(times.many)];
console.log(
  `Analysis: ${few.toFixed(0)} ms of ${FEW} messages, ${many.toFixed(0)} ms of ${MANY}. Ratio ${(many / few).toFixed(1)}, at most ${LIMIT}.`,
);
// A ratio of exactly 12, such as 1,200 ms against 100 ms, still passes.
process.exit(many / few > LIMIT ? 1 : 0);
