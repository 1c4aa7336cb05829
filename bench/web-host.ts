// A request that the desktop's web host passes on costs at most twice a direct one. As on a user's computer, page, web
// host and API server run side by side.
import { once } from 'node:events';
import { Agent, createServer, get } from 'node:http';
import type { AddressInfo } from 'node:net';
import { isMainThread, parentPort, Worker, workerData } from 'node:worker_threads';
import express from 'express';
import { pino } from 'pino';
import { createDesktopWeb } from '../desktop/web-host.ts';
import { requireCrmAuth } from '../server/http/auth.ts';
import { jsonBody, requestFrame } from '../server/http/request-frame.ts';
import { median } from './median.ts';

const LIMIT = 2;
const REQUESTS = 3000;
const token = 'ab'.repeat(32);
const agent = new Agent({ keepAlive: true });

if (isMainThread) await compare();
else if (workerData.apiPort) await startWebHost(workerData.apiPort);
else await startApi();

async function compare(): Promise<void> {
  const api = new Worker(import.meta.filename, { workerData: {} });
  const [apiPort] = await once(api, 'message');
  const web = new Worker(import.meta.filename, { workerData: { apiPort } });
  const [webPort] = await once(web, 'message');

  const direct: number[] = [];
  const forwarded: number[] = [];
  for (let request = 0; request < REQUESTS; request++) {
    direct.push(await costOfRequest(apiPort));
    forwarded.push(await costOfRequest(webPort));
  }
  const [alone, through] = [median(direct), median(forwarded)];
  const ratio = through / alone;
  console.log(
    `One request: ${alone.toFixed(0)} µs direct, ${through.toFixed(0)} µs forwarded. Ratio ${ratio.toFixed(2)}, at most ${LIMIT}.`,
  );
  process.exit(ratio > LIMIT ? 1 : 0);
}

async function startApi(): Promise<void> {
  const contacts = Array.from({ length: 50 }, (_, index) => ({
    id: index,
    name: `Buyer ${index}`,
    phone: '+4930123',
  }));
  const app = express();
  const standalone = { token, webOrigin: 'http://127.0.0.1:5290' };
  app.use(requestFrame({ logger: pino({ enabled: false }), webOrigin: standalone.webOrigin }), jsonBody);
  app.use(requireCrmAuth({ standalone, crmJwtSecret: undefined }));
  app.get('/api/v1/contacts', (_request, response) => {
    response.json(contacts);
  });
  const server = createServer(app).listen(0, '127.0.0.1');
  await once(server, 'listening');
  parentPort?.postMessage((server.address() as AddressInfo).port);
}

async function startWebHost(apiPort: number): Promise<void> {
  const web = createDesktopWeb({ clientFolder: import.meta.dirname, apiPort: () => apiPort, token });
  const { port } = await web.listen(0);
  parentPort?.postMessage(port);
}

async function costOfRequest(port: number): Promise<number> {
  const start = performance.now();
  const headers = { authorization: `Bearer ${token}` };
  const [response] = await once(
    get({ host: '127.0.0.1', port, path: '/api/v1/contacts', headers, agent }),
    'response',
  );
  if (response.statusCode !== 200) throw new Error(`Status ${response.statusCode}`);
  await once(response.resume(), 'end');
  return (performance.now() - start) * 1000;
}
