import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { closeSync, mkdirSync, openSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { InstanceLock } from '../tools/runtime/instance-lock.ts';
import { requestedPorts } from '../tools/runtime/listen-with-fallback.ts';
import { applicationRoot, dataRoot } from '../tools/runtime/roots.ts';
import { readRuntime, writeRuntime } from '../tools/runtime/runtime-record.ts';
import { loadStandaloneAuth } from '../tools/runtime/standalone-auth.ts';
import { createDesktopWeb, type DesktopWeb } from './web-host.ts';

const READY_LIMIT_MS = 90_000;
const READY_POLL_MS = 150;
/** The API server ends itself after 30 s. */
const STOP_LIMIT_MS = 32_000;

/** What runs on the user's computer: the API server, and before it the web host that the page talks to. */
export class LocalServices {
  readonly #environment: NodeJS.ProcessEnv;
  readonly #lock: InstanceLock;
  readonly #onFailure: () => void;
  #apiPort: number | undefined;
  #api: ChildProcess | undefined;
  #web: DesktopWeb | undefined;
  #starting: Promise<string | undefined> | undefined;
  #stopping: Promise<void> | undefined;

  constructor(needs: {
    /** For the API server. It names the data root, and keeps the ports for the next start. */
    environment: NodeJS.ProcessEnv;
    lock: InstanceLock;
    /** Called when the running API server has ended without being asked to. */
    onFailure: () => void;
  }) {
    this.#environment = needs.environment;
    this.#lock = needs.lock;
    this.#onFailure = needs.onFailure;
  }

  /** Gives the web host's origin once the API server answers, or nothing when it was stopped before. */
  async start(): Promise<string | undefined> {
    this.#starting = this.#launch();
    try {
      return await this.#starting;
    } catch (error) {
      await this.stop();
      throw error;
    }
  }

  /** Ends the API server first: the page still gets its last answers. */
  stop(): Promise<void> {
    this.#stopping ??= this.#close();
    return this.#stopping;
  }

  async #launch(): Promise<string | undefined> {
    const environment = this.#environment;
    const webOrigin = await this.#openWeb();
    const api = await startApi(environment);
    this.#api = api;
    if (api.pid) await this.#lock.attachApiPid(api.pid);
    if (!(await this.#becomesReady(api, webOrigin))) return undefined;
    api.once('exit', () => {
      if (!this.#stopping) this.#onFailure();
    });
    return webOrigin;
  }

  /** The API server then finds in its environment and in the record which page it serves. */
  async #openWeb(): Promise<string> {
    const environment = this.#environment;
    const { launchId } = this.#lock;
    const { apiPort: requestedApiPort, webPort: requestedWebPort } = requestedPorts(environment);
    environment.WEB_ORIGIN = `http://127.0.0.1:${requestedWebPort}`;
    const auth = loadStandaloneAuth(environment, dataRoot(environment));
    if (!auth) throw new Error('桌面壳需要启用现有独立版配置');
    this.#web = createDesktopWeb({
      clientFolder: join(applicationRoot, 'dist/web'),
      apiPort: () => this.#apiPort,
      token: auth.token,
    });
    const { port: webPort, origin: webOrigin } = await this.#web.listen(requestedWebPort);
    Object.assign(environment, {
      API_PORT: String(requestedApiPort),
      WEB_PORT: String(webPort),
      WEB_ORIGIN: webOrigin,
      WORKBENCH_LAUNCH_ID: launchId,
    });
    const ports = { requestedApiPort, requestedWebPort, webPort };
    const startedAt = new Date().toISOString();
    await writeRuntime({ launchId, pid: process.pid, ...ports, webOrigin, startedAt }, environment);
    return webOrigin;
  }

  /** False when it was stopped meanwhile. */
  async #becomesReady(api: ChildProcess, webOrigin: string): Promise<boolean> {
    const giveUpAt = performance.now() + READY_LIMIT_MS;
    while (!this.#stopping) {
      if (hasEnded(api)) throw new Error('API 启动失败，请查看 .data/logs/desktop-api.log');
      if (performance.now() > giveUpAt) {
        throw new Error('服务未在 90 秒内就绪，请查看 .data/logs/desktop-api.log');
      }
      const record = await readRuntime(this.#environment);
      if (record?.launchId === this.#lock.launchId) this.#apiPort = record.apiPort;
      if (this.#apiPort && (await answers(`${webOrigin}/api/health/ready`))) return true;
      await delay(READY_POLL_MS);
    }
    return false;
  }

  async #close(): Promise<void> {
    await this.#starting?.catch(() => {});
    if (this.#api) await stopChild(this.#api);
    await this.#web?.close();
  }
}

async function startApi(environment: NodeJS.ProcessEnv): Promise<ChildProcess> {
  const root = dataRoot(environment);
  const logs = join(root, '.data/logs');
  mkdirSync(logs, { recursive: true });
  const log = openSync(join(logs, 'desktop-api.log'), 'a', 0o600);
  try {
    const api = spawn(process.execPath, [join(applicationRoot, 'server/main.ts')], {
      cwd: root,
      env: environment,
      stdio: ['ignore', log, log, 'ipc'],
      windowsHide: true,
    });
    await once(api, 'spawn');
    return api;
  } finally {
    closeSync(log);
  }
}

async function answers(url: string): Promise<boolean> {
  try {
    return (await fetch(url, { signal: AbortSignal.timeout(1500) })).ok;
  } catch {
    return false;
  }
}

function hasEnded(child: ChildProcess): boolean {
  return child.exitCode !== null || child.signalCode !== null;
}

async function stopChild(child: ChildProcess): Promise<void> {
  if (hasEnded(child)) return;
  const ended = once(child, 'exit');
  // It may be closing the channel at this moment, which is no failure.
  if (child.connected) child.send('shutdown', () => {});
  else child.kill('SIGTERM');
  const force = setTimeout(() => child.kill('SIGKILL'), STOP_LIMIT_MS);
  await ended;
  clearTimeout(force);
}
