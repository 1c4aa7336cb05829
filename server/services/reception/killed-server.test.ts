import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { ReceptionJobState, ReceptionOverview } from '../../../shared/reception/reception-records.ts';
import type { SendQueueStatus } from '../../../shared/sending/send-queue-status.ts';
import { newDataRoot, runtimeRecord, startProgram, until } from '../../../test/builders/api-process.ts';
import { buildMetaNumber } from '../../../test/builders/meta-channel.ts';
import { receptionSettings } from '../../../test/builders/reception.ts';
import { sessionToken } from '../../../test/builders/session-token.ts';
import { GraphApi } from '../../../test/stand-ins/graph-api.ts';
import { startModelServer } from '../../../test/stand-ins/model-server.ts';
import { migrate } from '../../db/migrations/migrate.ts';
import { openDatabase } from '../../db/open-database.ts';
import { Repository } from '../../db/repository.ts';
import { EncryptionService } from '../../security/encryption.ts';

const masterKey = Buffer.alloc(32, 1);

test('a server killed with replies at every stage sends none of them afterwards', async () => {
  const models = await startModelServer();
  const graph = new GraphApi();
  const graphUrl = `http://127.0.0.1:${await graph.listen()}`;
  onTestFinished(() => {
    graph.close();
    return models.close();
  });
  const root = newDataRoot();
  const embeddedDbPath = join(root, '.data/whatsapp/pgdata');
  const database = await openDatabase({ databaseClient: 'embedded', embeddedDbPath });
  await migrate(database);
  const { accountId, owner, app } = await buildMetaNumber(database, graph);
  const model = await new Repository(database).createAiProfile({
    name: 'Ours',
    kind: 'openai',
    model: 'm-1',
    baseUrl: models.url,
    ownerUserId: owner,
    apiKeyCipher: new EncryptionService(masterKey).encrypt('key'),
  });
  await database.close();

  async function start() {
    const { program, ended } = await startProgram('server/main.ts', root, {
      CRM_JWT_SECRET: 'secret',
      SESSION_MASTER_KEY: masterKey.toString('base64'),
      ALLOW_PRIVATE_AI_ENDPOINTS: 'true',
      META_GRAPH_BASE_URL: graphUrl,
    });
    const { apiPort } = await until(program, () => {
      const record = runtimeRecord(root);
      return record?.apiPid === program.pid ? record : undefined;
    });
    const address = `http://127.0.0.1:${apiPort}`;
    async function ask<Answer>(method: string, path: string, body: object = {}): Promise<Answer> {
      const response = await fetch(`${address}/api/v1${path}`, {
        method,
        headers: {
          authorization: `Bearer ${sessionToken('secret', owner)}`,
          'content-type': 'application/json',
        },
        ...(method !== 'GET' && { body: JSON.stringify(body) }),
      });
      expect([path, response.ok]).toEqual([path, true]);
      return response.json() as Answer;
    }
    /** How many jobs there are in each state. */
    async function counts(): Promise<Partial<Record<ReceptionJobState, number>>> {
      const { jobs } = await ask<ReceptionOverview>('GET', '/reception');
      const states = Map.groupBy(jobs, ({ status }) => status);
      return Object.fromEntries([...states].map(([status, { length }]) => [status, length]));
    }
    return { program, ended, address, ask, counts };
  }

  const { program, ended, address, ask, counts } = await start();
  await ask('POST', `/accounts/${accountId}/connect`);
  const settings = { enabled: true, providerId: model.id, accountIds: [accountId], companyInfo: 'Lamps.' };
  await ask('PUT', '/reception/settings', receptionSettings({ ...settings, debounceSeconds: 2 }));
  let customers = 0;
  async function receive(count: number) {
    for (let index = 0; index < count; index++) {
      customers++;
      const timestamp = String(Math.floor(Date.now() / 1000));
      const from = String(34600000000 + customers);
      const message = { id: `w-${customers}`, from, timestamp, type: 'text', text: { body: 'Hello' } };
      await graph.deliver(address + app.webhookPath, graph.report({ messages: [message] }));
    }
  }

  // Four sends and four calls of the model at a time: the fifth of each has to wait.
  await receive(6);
  await expect.poll(counts).toEqual({ review: 6 });
  graph.answer = ({ resource }) => (resource.endsWith('/messages') ? new Promise(() => {}) : undefined);
  const { jobs } = await ask<ReceptionOverview>('GET', '/reception');
  for (const { id } of jobs.slice(0, 5)) {
    ask('POST', `/reception/jobs/${id}/approve`).catch(() => {});
  }
  await expect.poll(() => graph.messages.length).toBe(4);
  models.always({ hang: true });
  await receive(5);
  await expect.poll(counts).toEqual({ dispatching: 4, queued: 1, review: 1, generating: 4, waiting: 1 });
  program.kill('SIGKILL');
  await ended;

  graph.answer = () => undefined;
  const next = await start();
  expect(await next.counts()).toEqual({ uncertain: 4, cancelled: 7 });
  const { states } = await next.ask<ReceptionOverview>('GET', '/reception');
  expect(states.filter(({ paused }) => paused)).toHaveLength(4);
  // The queue's file still held the one that waited.
  const queue = () => next.ask<SendQueueStatus>('GET', '/workbench/operations');
  await expect.poll(async () => (await queue()).queued).toBe(0);
  expect((await queue()).failed.map(({ state }) => state)).toEqual(Array(4).fill('unknown'));
  expect(graph.messages).toHaveLength(4);
});
