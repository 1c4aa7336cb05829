// Meta's deliveries stay stored once they are done, and the next ones must not suffer from them: 1,000 deliveries take at
// most 1.5 times as long beside 100,000 processed ones, on every engine of this machine.
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import type { Database } from '../server/db/engine/database.ts';
import { migrate } from '../server/db/migrations/migrate.ts';
import { dbTime } from '../server/db/records.ts';
import { buildMetaChannel, buildMetaNumber, webhookServer } from '../test/builders/meta-channel.ts';
import { GraphApi } from '../test/stand-ins/graph-api.ts';
import { onEveryEngine } from './every-engine.ts';

const LIMIT = 1.5;
const DELIVERIES = 1000;
const PROCESSED = 100_000;
const ROUNDS = 20;

await onEveryEngine(compare);

async function compare(engine: string, open: (name: string) => Promise<Database>): Promise<void> {
  const few = await startReceiver(await open('few_events'), 0);
  const many = await startReceiver(await open('many_events'), PROCESSED);
  const times = { few: 0, many: 0 };
  // In turns, so that other work on the machine slows both.
  for (let round = 0; round < ROUNDS; round++) {
    times.few += await few.receive(DELIVERIES / ROUNDS);
    times.many += await many.receive(DELIVERIES / ROUNDS);
  }
  const ratio = times.many / times.few;
  console.log(
    `${engine}: ${DELIVERIES} deliveries: ${times.few.toFixed(0)} ms, beside ${PROCESSED} processed ones ${times.many.toFixed(0)} ms. Ratio ${ratio.toFixed(2)}, at most ${LIMIT}.`,
  );
  if (ratio > LIMIT) process.exitCode = 1;
  await few.close();
  await many.close();
}

async function startReceiver(database: Database, processed: number) {
  await migrate(database);
  const graph = new GraphApi();
  const { meta } = buildMetaChannel(database, await graph.listen());
  const { accountId, app } = await buildMetaNumber(database, graph);
  await meta.connect(accountId);
  const server = webhookServer(meta).listen(0, '127.0.0.1');
  await once(server, 'listening');
  // The connection of the first delivery waits while the table is filled.
  server.keepAliveTimeout = 0;
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}${app.webhookPath}`;

  let delivered = 0;
  async function receive(count: number): Promise<number> {
    const start = performance.now();
    for (let index = 0; index < count; index++) {
      const message = { id: `w${delivered++}`, from: '4915112345678', type: 'text', text: { body: 'Hello' } };
      const { status } = await graph.deliver(url, graph.report({ messages: [message] }));
      if (status !== 200) throw new Error(`A delivery was answered with ${status}`);
    }
    return performance.now() - start;
  }
  await receive(1);
  await copyEvent(database, processed);
  return {
    receive,
    close: async () => {
      graph.close();
      server.close();
      server.closeAllConnections();
      await database.close();
    },
  };
}

/** Fills the table with events like the one that is in it. */
async function copyEvent(database: Database, count: number): Promise<void> {
  const { rows } = await database.query<{ app_config_id: string; payload_cipher: string }>(
    'SELECT app_config_id, payload_cipher FROM meta_webhook_events',
  );
  const time = dbTime(Date.now());
  for (let first = 0; first < count; first += 1000) {
    const values = Array.from({ length: 1000 }, (_, index) => {
      const number = String(first + index);
      return `('${number}', $1, '${number.padStart(64, '0')}', $2, 'processed', 1, $3, $3, $3, $3)`;
    });
    await database.query(
      `INSERT INTO meta_webhook_events (id, app_config_id, event_hash, payload_cipher, status, attempts, received_at,
         processing_started_at, processed_at, updated_at)
       VALUES ${values.join(', ')}`,
      [rows[0]?.app_config_id, rows[0]?.payload_cipher, time],
    );
  }
}
