import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { chromium, type Page } from 'playwright';
import { createDesktopWeb } from '../../desktop/web-host.ts';
import { webBasePath } from '../../shared/web-paths.ts';
import { chromiumPath } from '../../test/engines/programs.ts';
import { freePort } from '../../test/engines/server-process.ts';
import { applicationRoot } from '../../tools/runtime/roots.ts';
import { readRuntimeSync } from '../../tools/runtime/runtime-record.ts';
import { newOwnerRoot } from './owner-root.ts';
import type { OwnerSize } from './owner-sizes.ts';

export type OpenOwner = Awaited<ReturnType<typeof openOwner>>;

/** The server counts as quiet once it has used less than this share of a processor for as long. */
const QUIET = { share: 0.1, ms: 2000 };

/** The program as its user has it: the API server in a process of its own, the web host, and a browser. */
export async function openOwner(size: OwnerSize) {
  const root = await newOwnerRoot(size);
  const webPort = await freePort();
  const WEB_ORIGIN = `http://127.0.0.1:${webPort}`;
  let server = await startServer(root, WEB_ORIGIN);
  const token = readFileSync(join(root, '.data/standalone-api.token'), 'utf8');
  const web = createDesktopWeb({
    clientFolder: join(applicationRoot, 'dist/web'),
    apiPort: () => server.port,
    token,
  });
  await web.listen(webPort);
  const browser = await chromium.launch({ executablePath: chromiumPath ?? '' });

  async function ask<Answer>(method: string, path: string, body?: object): Promise<Answer> {
    const response = await fetch(`http://127.0.0.1:${server.port}/api/v1/${path}`, {
      method,
      headers: { 'content-type': 'application/json', authorization: `Bearer ${token}` },
      ...(body && { body: JSON.stringify(body) }),
    });
    const text = await response.text();
    if (!response.ok) throw new Error(`${path}: ${text}`);
    return JSON.parse(text);
  }

  /** Waits until all that was begun is done. */
  async function quiet(): Promise<void> {
    for (;;) {
      const before = await costOf(server.program);
      await delay(QUIET.ms);
      if ((await costOf(server.program)) - before < QUIET.share * QUIET.ms) return;
    }
  }

  return {
    ask,
    quiet,
    /** What the work costs the server with all that follows it, in ms. */
    async cost(work: () => Promise<unknown>): Promise<number> {
      const before = await costOf(server.program);
      await work();
      await quiet();
      return (await costOf(server.program)) - before;
    },
    /** Lets time pass for the server. */
    pass(ms: number): void {
      server.program.send(ms);
    },
    async open(address = ''): Promise<Page> {
      const page = await browser.newPage({ viewport: { width: 1280, height: 860 }, locale: 'zh-CN' });
      await page.goto(`${WEB_ORIGIN}${webBasePath}/${address}`);
      return page;
    },
    async restart(): Promise<void> {
      await stopServer(server.program);
      server = await startServer(root, WEB_ORIGIN);
    },
    async close(): Promise<void> {
      await browser.close();
      await web.close();
      await stopServer(server.program);
      await rm(root, { recursive: true, maxRetries: 10 });
    },
  };
}

async function startServer(root: string, WEB_ORIGIN: string) {
  const nobody = 'http://127.0.0.1:9';
  const program = fork(join(applicationRoot, 'server/main.ts'), [], {
    execArgv: ['--import', join(import.meta.dirname, 'tell-cost.ts')],
    stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
    env: {
      PATH: process.env.PATH,
      VORN_DATA_ROOT: root,
      WEB_ORIGIN,
      API_PORT: String(await freePort()),
      WHATSAPP_STANDALONE: 'true',
      ALLOW_DEMO_PROVIDER: 'true',
      SEED_DEMO: 'true',
      // Nobody outside is reached.
      WA_WEB_PROXY_URL: nobody,
      META_PROXY_URL: nobody,
      AMAP_BASE_URL: nobody,
      HSCIQ_BASE_URL: nobody,
      EXCHANGE_RATE_URL: nobody,
      EXCHANGE_RATE_BACKUP_URL: nobody,
    },
  });
  process.once('exit', () => program.kill('SIGKILL'));
  for (;;) {
    const record = readRuntimeSync({ VORN_DATA_ROOT: root });
    if (record?.apiPid === program.pid && record?.apiPort) return { program, port: record.apiPort };
    if (program.exitCode !== null) throw new Error(`The server has ended with ${program.exitCode}`);
    await delay(5);
  }
}

async function stopServer(program: ChildProcess): Promise<void> {
  program.kill('SIGTERM');
  await once(program, 'exit');
}

async function costOf(program: ChildProcess): Promise<number> {
  const answer = once(program, 'message');
  program.send('cost');
  const [{ cost }] = await answer;
  return cost;
}
