// The conversation list is read after almost every event, and messages come in while it is. Neither may suffer from long
// chats: ten times the messages cost at most 1.5 times the time, on every engine of this machine. Ten times the chats
// cost the page at most 12 times the time, and as many statements.
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import express from 'express';
import type { Database } from '../server/db/engine/database.ts';
import { migrate } from '../server/db/migrations/migrate.ts';
import { dbTime } from '../server/db/records.ts';
import { Repository } from '../server/db/repository.ts';
import { buildAccount } from '../test/builders/accounts.ts';
import { buildContact } from '../test/builders/contacts.ts';
import { buildConversation } from '../test/builders/conversations.ts';
import { buildMessage } from '../test/builders/messages.ts';
import { serverRoutes } from '../test/builders/server-routes.ts';
import { onEveryEngine } from './every-engine.ts';
import { median } from './median.ts';

const LIMIT = 1.5;
const ROUTE_LIMIT = 12;
const CHATS = 100;
const ROUNDS = 60;

await onEveryEngine(compare);

async function compare(engine: string, open: (name: string) => Promise<Database>): Promise<void> {
  // Each length has a database of its own: 100 chats of 100 messages make 10,000 rows, 100 chats
  // of 1,000 make 100,000.
  const short = await prepare(await open('short_chats'), 100);
  const long = await prepare(await open('long_chats'), 1000);
  // Listing goes first, since storing adds a message in each round and would change what is
  // listed.
  for (const operation of ['list', 'store'] as const) {
    const times = { short: [] as number[], long: [] as number[] };
    for (let round = 0; round < ROUNDS; round++) {
      times.short.push(await duration(short[operation]));
      times.long.push(await duration(long[operation]));
    }
    const [few, many] = [median(times.short), median(times.long)];
    const ratio = many / few;
    const what = operation === 'list' ? `Listing ${CHATS} chats` : 'Storing a message';
    console.log(
      `${engine}: ${what}: ${few.toFixed(2)} ms with 100 messages a chat, ${many.toFixed(2)} ms with 1,000. Ratio ${ratio.toFixed(2)}, at most ${LIMIT}.`,
    );
    // Only the exit code is set, so that the other operation and the routes are still measured.
    if (ratio > LIMIT) process.exitCode = 1;
  }
  await short.close();
  await long.close();
  await compareRoutes(engine, await open('few_chats'), await open('many_chats'));
}

async function compareRoutes(engine: string, few: Database, many: Database): Promise<void> {
  const fewChats = await serveList(few, 500);
  const manyChats = await serveList(many, 5000);
  const times = { few: [] as number[], many: [] as number[] };
  for (let round = 0; round < ROUNDS; round++) {
    times.few.push(await duration(fewChats.list));
    times.many.push(await duration(manyChats.list));
  }
  const [short, long] = [median(times.few), median(times.many)];
  const ratio = long / short;
  // Each round lists once, so the count divided by the rounds is that of one list: 240 statements
  // in 60 rounds are 4. It has to be read before anything else calls the routes.
  const statements = [fewChats, manyChats].map((served) => served.statements() / ROUNDS);
  console.log(
    `${engine}: The page's list: ${short.toFixed(1)} ms with 500 chats, ${long.toFixed(1)} ms with 5,000. Ratio ${ratio.toFixed(2)}, at most ${ROUTE_LIMIT}. Statements: ${statements.join(' and ')}.`,
  );
  // A statement for each chat would show here as a difference, however fast it is.
  if (ratio > ROUTE_LIMIT || statements[0] !== statements[1]) process.exitCode = 1;
  for (const { close } of [fewChats, manyChats]) await close();
}

/** The list as the page asks for it, with the given number of chats of three messages each. */
async function serveList(database: Database, chats: number) {
  await migrate(database);
  const { id: accountId, ownerUserId } = await buildAccount(database);
  const time = dbTime(Date.now());
  for (let chat = 0; chat < chats; chat++) {
    // One value serves as id, provider's contact id and phone, such as +497 for chat 7.
    await database.query(
      `INSERT INTO contacts (id, account_id, provider_contact_id, display_name, phone, source, origin, created_at, updated_at)
       VALUES ($1, $2, $1, $3, $1, 'whatsapp_web', 'whatsapp_sync', $4, $4)`,
      [`+49${chat}`, accountId, `Buyer ${chat}`, time],
    );
  }
  // One conversation for each contact, under the same id. Contacts, conversations and messages are
  // filled in this order, as each of the later two is selected from the one before.
  await database.query(
    `INSERT INTO conversations (id, account_id, contact_id, provider_conversation_id, last_message_at, created_at, updated_at)
     SELECT id, account_id, id, id, created_at, created_at, created_at FROM contacts`,
  );
  await addMessages(database, 3);

  let statements = 0;
  // Stands between the routes and the database and counts the calls of query. The statements that
  // filled the tables went to the database itself, and exec and transaction are passed on without
  // counting.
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
  const app = express().use(
    (request, _response, next) => {
      request.crmIdentity = { userId: ownerUserId ?? '', authVersion: 1 };
      next();
    },
    (await serverRoutes(counted)).routes,
  );
  const server = createServer(app).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  return {
    list: async () => {
      const response = await fetch(`http://127.0.0.1:${port}/conversations`);
      // The answer is read to its end within the measured time. A list with chats missing could be
      // fast for the wrong reason, so it stops the benchmark.
      const { length } = (await response.json()) as unknown[];
      if (length !== chats) throw new Error(`${length} of ${chats} chats listed`);
    },
    statements: () => statements,
    close: async () => {
      // This only stops new connections; those that fetch keeps open are ended by the next call.
      // The database goes last, after the server that uses it.
      server.close();
      server.closeAllConnections();
      await database.close();
    },
  };
}

async function prepare(database: Database, messagesPerChat: number) {
  await migrate(database);
  const { id: accountId, ownerUserId } = await buildAccount(database);
  // This chat and the 99 of the loop make 100. The variable keeps the last one, which store passes
  // on for its messages.
  let chat = await buildConversation(database, await buildContact(database, { accountId }));
  for (let count = 1; count < CHATS; count++) {
    chat = await buildConversation(database, await buildContact(database, { accountId }));
  }
  // Half of the chats come from exports, which hold no live message to stop at.
  await database.query(
    `UPDATE conversations SET imported = true, provider_conversation_id = concat('imported-file:', id) WHERE id < '8'`,
  );
  // Comes after the update, because each message takes its imported value from its conversation.
  await addMessages(database, messagesPerChat);
  const repository = new Repository(database);
  return {
    list: () => repository.listConversations(ownerUserId, accountId),
    store: () => buildMessage(database, chat),
    close: () => database.close(),
  };
}

async function addMessages(database: Database, messagesPerChat: number): Promise<void> {
  // With 100 messages a chat the times run from 100 minutes ago to one minute ago, a minute apart.
  const start = Date.now() - messagesPerChat * 60_000;
  for (let count = 0; count < messagesPerChat; count++) {
    // One statement adds a message to every conversation at once, so 5,000 chats of three messages
    // take three statements. The id is that of the conversation with the number behind it, such as
    // -0 for the first, so a second run on the same database would repeat ids.
    await database.query(
      `INSERT INTO messages (id, account_id, conversation_id, direction, message_type, body, status, occurred_at,
         created_at, imported)
       SELECT concat(id, $1::text), account_id, id, $2::text, 'text', $3::text, 'delivered', $4::timestamptz,
         $4::timestamptz, imported
       FROM conversations`,
      [
        `-${count}`,
        count % 3 === 0 ? 'inbound' : 'outbound',
        'Please send your best price. '.repeat(5),
        dbTime(start + count * 60_000),
      ],
    );
  }
}

async function duration(task: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await task();
  return performance.now() - start;
}
