// Moving an installation from PostgreSQL to MySQL holds one page of rows at a time and reads no row twice: ten times the
// rows cost at most 12 times the time and 1.2 times the memory.
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { migratePostgresToMysql, prepareMysqlCommunicationTarget } from '../server/db/copy-to-mysql/copy.ts';
import { createDatabase } from '../server/db/engine/database.ts';
import { migrate } from '../server/db/migrations/migrate.ts';
import { startMariadb } from '../test/engines/mariadb.ts';
import { startPostgres } from '../test/engines/postgres.ts';

const TIME_LIMIT = 12;
const MEMORY_LIMIT = 1.2;
const MESSAGES = 20_000;

// Each copy runs in a process of its own, whose largest memory the system keeps. With room to spare it would show how
// late Node collects garbage, and not what the copy needs.
const smallHeap = ['--max-old-space-size=80', '--max-semi-space-size=8'];

/**
 * What the process of a copy prints as JSON and the comparing one parses.
 */
interface Cost {
  seconds: number;
  megabytes: number;
}

/**
 * Without arguments the script compares, and for each copy starts itself again with the two URLs.
 * That process may print nothing but the JSON, as all of its output is parsed.
 */
const [sourceUrl, targetUrl] = process.argv.slice(2);
if (sourceUrl && targetUrl) {
  console.log(JSON.stringify(await copy(sourceUrl, targetUrl)));
} else {
  await compare();
}

async function compare(): Promise<void> {
  const [postgres, mariadb] = [await startPostgres(), await startMariadb()];
  const costs: Cost[] = [];
  for (const messages of [MESSAGES, 10 * MESSAGES]) {
    const source = await emptyDatabase('postgres', postgres.url, `copy_${messages}`);
    const target = await emptyDatabase('mysql', mariadb.url, `copy_${messages}`);
    // Filling and preparing happen in this process, so that neither counts in the time or the
    // memory of the copy.
    await fillSource(source, messages);
    await prepareTarget(target);
    // The heap options stand before the script's name; after it Node would hand them to the script
    // as arguments. If the copy fails, the promise rejects and the comparison ends.
    const { stdout } = await promisify(execFile)(process.execPath, [
      ...smallHeap,
      import.meta.filename,
      source,
      target,
    ]);
    const cost: Cost = JSON.parse(stdout);
    console.log(
      `${messages} messages: ${cost.seconds.toFixed(1)} s, ${cost.megabytes.toFixed(0)} MB at the most`,
    );
    costs.push(cost);
  }
  await postgres.stop();
  await mariadb.stop();

  // Divides the larger run by the smaller, which the loop has put first: 30 s after 3 s give 10. A
  // missing figure becomes NaN.
  const ratio = (of: keyof Cost) => (costs[1]?.[of] ?? Number.NaN) / (costs[0]?.[of] ?? Number.NaN);
  const [time, memory] = [ratio('seconds'), ratio('megabytes')];
  console.log(
    `Ratio of the times ${time.toFixed(1)}, at most ${TIME_LIMIT}; of the memory ${memory.toFixed(2)}, at most ${MEMORY_LIMIT}.`,
  );
  // Negated as a whole, because a comparison with NaN is false: a missing figure thus fails the
  // benchmark instead of passing it.
  if (!(time <= TIME_LIMIT && memory <= MEMORY_LIMIT)) process.exitCode = 1;
}

async function copy(sourceUrl: string, targetUrl: string): Promise<Cost> {
  const start = performance.now();
  await migratePostgresToMysql({ sourceUrl, targetUrl, apply: true, resumeCompleted: false });
  // maxRSS is in kilobytes and is the peak of the whole process, its start included.
  return {
    seconds: (performance.now() - start) / 1000,
    megabytes: process.resourceUsage().maxRSS / 1024,
  };
}

async function emptyDatabase(client: 'postgres' | 'mysql', server: string, name: string): Promise<string> {
  const admin = await open(client, server);
  await admin.exec(`CREATE DATABASE ${name}`);
  await admin.close();
  // A path with a leading slash replaces the one in the server's URL and keeps user, host and
  // port.
  return new URL(`/${name}`, server).href;
}

async function fillSource(url: string, messages: number): Promise<void> {
  const source = await open('postgres', url);
  await migrate(source);
  // For 20,000 messages this makes 2,000 session keys, 100 contacts with a conversation each, and
  // 200 messages in every conversation. Keys and messages grow with the number, contacts do not.
  // It has to be a multiple of 100 for the divisions to come out even.
  await source.exec(`
    INSERT INTO channel_accounts (id, name, provider, status, created_at, updated_at)
      VALUES ('account', 'Sales', 'whatsapp_web', 'connected', now(), now());
    INSERT INTO provider_session_keys (account_id, key_type, key_id, cipher_text, updated_at)
      SELECT 'account', 'session', number, repeat('sealed', 50), now() FROM generate_series(1, ${messages / 10}) number;
    INSERT INTO contacts (id, account_id, provider_contact_id, display_name, source, created_at, updated_at)
      SELECT gen_random_uuid(), 'account', number, 'Buyer', 'whatsapp_web', now(), now() FROM generate_series(1, 100) number;
    INSERT INTO conversations (id, account_id, contact_id, provider_conversation_id, created_at, updated_at)
      SELECT id, account_id, id, id, now(), now() FROM contacts;
    INSERT INTO messages (id, account_id, conversation_id, direction, message_type, body, status, occurred_at, created_at)
      SELECT gen_random_uuid(), 'account', id, 'inbound', 'text', repeat('Please send your price. ', 5), 'delivered', now(), now()
      FROM conversations, generate_series(1, ${messages / 100})`);
  await source.close();
}

async function prepareTarget(url: string): Promise<void> {
  const target = await open('mysql', url);
  await prepareMysqlCommunicationTarget(target);
  await target.close();
}

function open(databaseClient: 'postgres' | 'mysql', databaseUrl: string) {
  return createDatabase({ databaseClient, databaseUrl, embeddedDbPath: '' });
}
