// Everything that the pages of customers read is worked out anew from an owner's records. Twenty times the conversations take
// at most 25 times the time and as many statements, and a message that comes in meanwhile waits at most three times as long.
import { randomUUID } from 'node:crypto';
import { tmpdir } from 'node:os';
import type { Database } from '../server/db/engine/database.ts';
import { tidyTables } from '../server/db/engine/tidy-tables.ts';
import { migrate } from '../server/db/migrations/migrate.ts';
import { dbTime } from '../server/db/records.ts';
import { workbenchRepository } from '../server/db/settings/workbench-repository.ts';
import { loadTodayBoard } from '../server/services/coach/today-board.ts';
import { CrmCustomerService } from '../server/services/crm/crm-customer-service.ts';
import { CrmOverviewService } from '../server/services/crm/crm-overview-service.ts';
import { CrmReminders } from '../server/services/crm/crm-reminders.ts';
import { CrmWorkflowStore } from '../server/services/crm/crm-workflow-store.ts';
import { shanghaiPeriod } from '../shared/crm/analytics.ts';
import { customerListSchema } from '../shared/crm/customer-inputs.ts';
import { buildAccount } from '../test/builders/accounts.ts';
import { buildContact } from '../test/builders/contacts.ts';
import { buildConversation } from '../test/builders/conversations.ts';
import { buildMessage } from '../test/builders/messages.ts';
import { onEveryEngine } from './every-engine.ts';

const TIME_LIMIT = 25;
const MESSAGE_LIMIT = 3;
const MESSAGES = 100;
const ROUNDS = 3;
/** Half a year of one conversation. */
const INTERVAL_MS = 48 * 3_600_000;

await onEveryEngine(async (engine, open) => {
  const few = await prepare(await open('few_customers'), 100);
  const many = await prepare(await open('many_customers'), 2000);
  for (const name of Object.keys(few.reads) as (keyof typeof few.reads)[]) {
    const [short, long] = [await few.measure(name), await many.measure(name)];
    const ratio = long.time / short.time;
    console.log(
      `${engine}: ${name}: ${short.time.toFixed(0)} ms with 100 conversations, ${long.time.toFixed(0)} ms with 2,000. Ratio ${ratio.toFixed(1)}, at most ${TIME_LIMIT}. Statements: ${short.statements} and ${long.statements}.`,
    );
    if (ratio > TIME_LIMIT || short.statements !== long.statements) process.exitCode = 1;
  }
  await few.close();
  await many.close();
  if (engine === 'embedded') await storeMeanwhile(await prepare(await open('busy'), 500));
});

/** Stores messages alone, and then each while all of it is being read. */
async function storeMeanwhile({ reads, store, close }: Awaited<ReturnType<typeof prepare>>): Promise<void> {
  const alone = await medianOf(30, store);
  let isReading = true;
  const readers = Object.values(reads).map(async (read) => {
    while (isReading) await read();
  });
  const meanwhile = await medianOf(30, store);
  isReading = false;
  await Promise.all(readers);
  const ratio = meanwhile / alone;
  console.log(
    `Storing a message: ${alone.toFixed(1)} ms alone, ${meanwhile.toFixed(1)} ms while customers are read. Ratio ${ratio.toFixed(1)}, at most ${MESSAGE_LIMIT}.`,
  );
  if (ratio > MESSAGE_LIMIT) process.exitCode = 1;
  await close();
}

async function prepare(database: Database, chats: number) {
  await migrate(database);
  const owner = 'anna';
  const { id: accountId } = await buildAccount(database, { ownerUserId: owner });
  const chat = await buildConversation(database, await buildContact(database, { accountId }));
  await addCustomers(database, accountId, chats - 1);
  await addHistory(database);
  await tidyTables(database, tmpdir());

  let statements = 0;
  const counted: Database = {
    kind: database.kind,
    query: (text, params) => {
      statements++;
      return database.query(text, params);
    },
    exec: (text) => database.exec(text),
    transaction: (callback) => database.transaction(callback),
    close: () => database.close(),
  };
  const workflow = new CrmWorkflowStore({ path: undefined });
  const needs = { database: counted, workflow, now: () => Date.now() };
  const overview = new CrmOverviewService(needs);
  const customers = new CrmCustomerService({ ...needs, overview });
  const reminders = new CrmReminders({ ...needs, overview });
  const scope = { owner, accountId: null };
  const range = shanghaiPeriod('week');
  const reads = {
    activity: () => overview.activity(scope, { metric: 'followedCustomers', range, period: 'week' }),
    current: () => overview.current(scope, 'overdueIncompleteTasks'),
    work: () => overview.work(scope),
    trend: () => overview.trend(scope),
    customers: () => customers.page(scope, customerListSchema.parse({})),
    reminders: () => reminders.list(scope),
    today: () => loadTodayBoard({ ...needs, workbench: workbenchRepository(counted) }, owner, null),
  };
  return {
    reads,
    measure: async (name: keyof typeof reads) => {
      await reads[name]();
      statements = 0;
      const time = await medianOf(ROUNDS, reads[name]);
      return { time, statements: statements / ROUNDS };
    },
    store: () => buildMessage(database, chat),
    close: () => database.close(),
  };
}

async function addCustomers(database: Database, accountId: string, count: number): Promise<void> {
  const time = dbTime(Date.now());
  for (let index = 0; index < count; index++) {
    await database.query(
      `INSERT INTO contacts (id, account_id, provider_contact_id, display_name, phone, source, origin, created_at,
         updated_at)
       VALUES ($1, $2, $1, $3, $4, 'whatsapp_web', 'whatsapp_sync', $5, $5)`,
      [randomUUID(), accountId, `Buyer ${index}`, `+4930${1_000_000 + index}`, time],
    );
  }
  await database.query(
    `INSERT INTO customers (id, phone_e164, name, company, aliases_json, first_seen_at, last_seen_at, created_source)
     SELECT id, phone, display_name, '', '[]', created_at, created_at, 'chat' FROM contacts WHERE customer_id IS NULL`,
  );
  await database.query(
    `INSERT INTO conversations (id, account_id, contact_id, provider_conversation_id, created_at, updated_at)
     SELECT id, account_id, id, id, created_at, created_at FROM contacts WHERE customer_id IS NULL`,
  );
  await database.query('UPDATE contacts SET customer_id = id WHERE customer_id IS NULL');
}

/** Every tenth message speaks of a price, and each one is a contact with the customer. */
async function addHistory(database: Database): Promise<void> {
  const start = Date.now() - MESSAGES * INTERVAL_MS;
  for (let count = 0; count < MESSAGES; count++) {
    const [direction, body] = [
      count % 3 ? 'outbound' : 'inbound',
      count % 10
        ? 'Thank you, we will look at it together tomorrow morning. '.repeat(2)
        : 'What is the price?',
    ];
    const time = dbTime(start + count * INTERVAL_MS);
    await database.query(
      `INSERT INTO messages (id, account_id, conversation_id, direction, message_type, body, status, occurred_at,
         created_at, imported)
       SELECT concat(substr(id, 1, 28), '-', $1::text), account_id, id, $2::text, 'text', $3::text, 'delivered',
         $4::timestamptz, $4::timestamptz, false
       FROM conversations`,
      [String(count), direction, body, time],
    );
  }
  await database.query(
    `INSERT INTO followup_events (id, customer_id, account_id, conversation_id, kind, occurred_at, source, source_key,
       created_at)
     SELECT m.id, p.customer_id, m.account_id, m.conversation_id,
       CASE WHEN m.direction = 'inbound' THEN 'message_in' ELSE 'message_out' END, m.occurred_at, 'system',
       concat(m.direction, ':', m.id), m.created_at
     FROM messages m JOIN conversations c ON c.id = m.conversation_id JOIN contacts p ON p.id = c.contact_id`,
  );
}

async function medianOf(rounds: number, task: () => Promise<unknown>): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < rounds; round++) {
    const start = performance.now();
    await task();
    times.push(performance.now() - start);
  }
  return times.sort((a, b) => a - b)[Math.floor(rounds / 2)] ?? Number.NaN;
}
