/*
 * Puts the health and capability routes on a loopback server and checks their answers. A mutable
 * state object feeds the clock, the database and the shutdown flag, so a test can move time or
 * break the database between two requests. It also counts the queries that reach the database,
 * which shows when an answer came from memory.
 */
import { createServer } from 'node:http';
import express from 'express';
import { pino } from 'pino';
import { expect, test } from 'vitest';
import { serve } from '../../test/builders/loopback-server.ts';
import { capabilityRoutes, healthRoutes } from './health.ts';

/**
 * Each call makes its own state and its own routes, so a probe remembered in one test can't answer
 * for another.
 */
async function startServer() {
  const state = {
    probes: 0,
    isDatabaseDown: false,
    isShuttingDown: false,
    now: Date.parse('2026-03-01T08:00:00Z'),
  };
  const app = express();
  const routes = healthRoutes({
    database: {
      kind: 'embedded',
      query: async () => {
        // Counted before the query can fail, so that failed probes are counted too.
        state.probes++;
        if (state.isDatabaseDown) throw new Error('connection refused');
        return { rows: [] };
      },
    },
    activeConnections: () => 2,
    demoProviderEnabled: true,
    isShuttingDown: () => state.isShuttingDown,
    requestedPort: 3200,
    boundPort: () => 3201,
    // The web ports are reported only when apiPid is the pid of the answering process; with
    // another pid both would be missing from the answer.
    runtimeRecord: () => ({
      launchId: 'a',
      pid: 1,
      apiPid: process.pid,
      webPort: 5291,
      requestedWebPort: 5290,
    }),
    now: () => state.now,
    logger: pino({ enabled: false }),
  });
  app.use('/api/health', routes);
  const url = await serve(createServer(app));
  const ask = async (path: string) => {
    const response = await fetch(`${url}/api/health${path}`);
    return { code: response.status, ...((await response.json()) as object) };
  };
  return { state, ask };
}

test('asks the database once a minute while it answers, each time while it does not', async () => {
  const { state, ask } = await startServer();
  expect(await ask('/ready')).toEqual({
    code: 200,
    status: 'ready',
    ready: true,
    database: 'embedded',
    activeConnections: 2,
    demoProviderEnabled: true,
    timestamp: '2026-03-01T08:00:00.000Z',
    apiPort: 3201,
    requestedApiPort: 3200,
    webPort: 5291,
    requestedWebPort: 5290,
  });
  // At 59,999 ms the success is still younger than the 60,000 ms it is remembered for. The root
  // path and /ready share that memory, so no second query is made.
  state.now += 59_999;
  expect(await ask('')).toMatchObject({ code: 200, status: 'ok', ready: true });
  expect(state.probes).toBe(1);

  // Now exactly 60,000 ms have passed, which is no longer less than the limit, so the database is
  // asked again.
  state.now += 1;
  state.isDatabaseDown = true;
  const down = { code: 503, status: 'not_ready', ready: false, reason: 'database_unavailable' };
  expect(await ask('/ready')).toMatchObject(down);
  expect(await ask('')).toMatchObject(down);
  state.isDatabaseDown = false;
  expect(await ask('/ready')).toMatchObject({ code: 200 });
  // One success at the start, two failures that were not remembered and one recovery make 1 + 2 +
  // 1 = 4.
  expect(state.probes).toBe(4);
});

test('a server that shuts down lives but is not ready', async () => {
  const { state, ask } = await startServer();
  state.isShuttingDown = true;
  expect(await ask('/ready')).toMatchObject({ code: 503, reason: 'shutting_down' });
  expect(await ask('/live')).toMatchObject({ code: 200, status: 'ok', live: true, shuttingDown: true });
  // Shutdown is looked at before the database, and /live doesn't ask the database, so no query was
  // made.
  expect(state.probes).toBe(0);
});

test('capabilities follow the switches', async () => {
  const app = express().use(
    capabilityRoutes({
      crmBaseUrl: 'http://127.0.0.1:4188',
      crmJwtSecret: undefined,
      demoProviderEnabled: false,
      officialOnly: true,
    }),
  );
  const response = await fetch(`${await serve(createServer(app))}/capabilities`);
  // The CRM counts as configured only with both address and secret, and the secret is undefined
  // here. officialOnly turns whatsapp_web off, while meta is offered whatever the switches say.
  expect(await response.json()).toEqual({
    externalCrmConfigured: false,
    demoProviderEnabled: false,
    officialOnly: true,
    providers: { demo: false, whatsapp_web: false, meta: true },
  });
});
