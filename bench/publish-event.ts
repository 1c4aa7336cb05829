// Publishing one event must not cost more when other owners have many pages open: at most 1.5 times.
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { isMainThread, parentPort, Worker, workerData } from 'node:worker_threads';
import { io } from 'socket.io-client';
import { RealtimeHub } from '../server/http/realtime-hub.ts';
import { realtimePath } from '../shared/web-paths.ts';
import { sessionToken } from '../test/builders/session-token.ts';
import { median } from './median.ts';

const LIMIT = 1.5;
const ROUNDS = 400;
const EVENTS_PER_ROUND = 50;

if (isMainThread) await compare();
else await openPages(workerData.port, workerData.others);

async function compare(): Promise<void> {
  const few = await startHub(10);
  const many = await startHub(1000);
  const costs = { few: [] as number[], many: [] as number[] };
  for (let round = 0; round < ROUNDS; round++) {
    costs.few.push(await costOfEvent(few));
    costs.many.push(await costOfEvent(many));
  }
  const [withFew, withMany] = [median(costs.few), median(costs.many)];
  const ratio = withMany / withFew;
  console.log(
    `One event: ${withFew.toFixed(1)} µs beside 10 pages of others, ${withMany.toFixed(1)} µs beside 1,000. Ratio ${ratio.toFixed(2)}, at most ${LIMIT}.`,
  );
  process.exit(ratio > LIMIT ? 1 : 0);
}

/** A hub with one page of the account's owner and the given number of pages of others. */
async function startHub(others: number): Promise<RealtimeHub> {
  const server = createServer();
  const access = { standalone: null, crmJwtSecret: 'secret' };
  const hub = new RealtimeHub({ server, webOrigin: '', access });
  hub.registerAccountOwner('owner', 'account');
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  await once(new Worker(import.meta.filename, { workerData: { port, others } }), 'message');
  return hub;
}

async function openPages(port: number, others: number): Promise<void> {
  const owners = ['owner', ...Array.from({ length: others }, (_, index) => `other-${index}`)];
  const opened = owners.map((owner) => {
    const extraHeaders = { authorization: `Bearer ${sessionToken('secret', owner)}` };
    const options = { path: realtimePath, transports: ['websocket'], forceNew: true, extraHeaders };
    return new Promise<void>((resolve) => io(`http://127.0.0.1:${port}`, options).once('connect', resolve));
  });
  await Promise.all(opened);
  parentPort?.postMessage('open');
}

/** In microseconds. */
async function costOfEvent(hub: RealtimeHub): Promise<number> {
  const start = performance.now();
  for (let event = 0; event < EVENTS_PER_ROUND; event++)
    hub.publish('conversation.history.updated', 'account', { conversations: event });
  const cost = ((performance.now() - start) * 1000) / EVENTS_PER_ROUND;
  await new Promise(setImmediate);
  return cost;
}
