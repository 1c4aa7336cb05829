// A translation is made once: 100 requests for a message that is translated already ask no model, and take at most twice
// the time of reading the message 100 times.
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import express from 'express';
import { createDatabase } from '../server/db/engine/database.ts';
import { migrate } from '../server/db/migrations/migrate.ts';
import { jsonBody } from '../server/http/request-frame.ts';
import { buildConversation } from '../test/builders/conversations.ts';
import { buildMessage } from '../test/builders/messages.ts';
import { serverRoutes } from '../test/builders/server-routes.ts';
import { startModelServer } from '../test/stand-ins/model-server.ts';
import { median } from './median.ts';

const LIMIT = 2;
const REQUESTS = 100;
const ROUNDS = 9;

const models = await startModelServer();
const database = await createDatabase({ databaseClient: 'embedded', embeddedDbPath: 'memory://' });
await migrate(database);
const { routes, repository } = await serverRoutes(database, { allowPrivateAiEndpoints: true });
const chat = await buildConversation(database);
const { id: messageId } = await buildMessage(database, chat);
const owner = (await repository.getMessageOwnerUserId(messageId)) ?? '';

const app = express().use(jsonBody, (request, _response, next) => {
  request.crmIdentity = { userId: owner, authVersion: 1 };
  next();
});
const server = createServer(app.use(routes)).listen(0, '127.0.0.1');
await once(server, 'listening');
const { port } = server.address() as AddressInfo;

async function ask(method: string, path: string, body?: object): Promise<void> {
  const response = await fetch(`http://127.0.0.1:${port}${path}`, {
    method,
    headers: { 'content-type': 'application/json' },
    ...(body && { body: JSON.stringify(body) }),
  });
  if (!response.ok) throw new Error(`${method} ${path}: ${response.status}`);
  await response.json();
}

/** In ms. */
async function duration(method: string, path: string): Promise<number> {
  const start = performance.now();
  for (let request = 0; request < REQUESTS; request++) await ask(method, path);
  return performance.now() - start;
}

await ask('POST', '/ai/providers', { name: 'Models', baseUrl: models.url, apiKey: 'key', model: 'm-1' });
await ask('POST', `/messages/${messageId}/translations`);
const times = { read: [] as number[], translated: [] as number[] };
for (let round = 0; round < ROUNDS; round++) {
  times.read.push(await duration('GET', `/conversations/${chat.id}/messages`));
  times.translated.push(await duration('POST', `/messages/${messageId}/translations`));
}
const [read, translated] = [median(times.read), median(times.translated)];
const [ratio, calls] = [translated / read, models.calls().length - 1];
console.log(
  `${REQUESTS} requests: ${read.toFixed(0)} ms for the message, ${translated.toFixed(0)} ms for its translation, with ${calls} model calls. Ratio ${ratio.toFixed(2)}, at most ${LIMIT}.`,
);
process.exit(ratio > LIMIT || calls > 0 ? 1 : 0);
