import type { ChildProcess } from 'node:child_process';
import { accessSync, constants, readdirSync, statfsSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { BackupRefusal } from '../tools/data-safety/backup-error.ts';
import { isSwapUnsettled } from '../tools/data-safety/directory-swap.ts';
import { DISK_RESERVE_BYTES } from '../tools/data-safety/work-folders.ts';
import { hasErrorCode } from '../tools/error-code.ts';
import { writeFileAtomically } from '../tools/files/atomic-file.ts';
import type { InstanceLock } from '../tools/runtime/instance-lock.ts';
import { requestedPorts } from '../tools/runtime/listen-with-fallback.ts';
import { dataRoot } from '../tools/runtime/roots.ts';
import { readRuntime, writeRuntime } from '../tools/runtime/runtime-record.ts';
import { loadStandaloneAuth } from '../tools/runtime/standalone-auth.ts';
import { unwritableText } from './data-root.ts';
import { hasEnded, spawnNode, stopChild } from './owned-process.ts';
import type { DesktopApp } from './platform/platform.ts';
import { programFiles } from './program-files.ts';
import type { ShellLog } from './shell-log.ts';
import { createDesktopWeb, type DesktopWeb } from './web-host.ts';

const READY_LIMIT_MS = 90_000;
const READY_POLL_MS = 150;

interface ServicesNeeds {
  /** For the API server. It names the data root, and keeps the ports for the next start. */
  environment: NodeJS.ProcessEnv;
  lock: InstanceLock;
  /** When the program was started. */
  startedAt: Date;
  log: ShellLog;
  scriptProcess: DesktopApp['scriptProcess'];
  /** What has to be done while nothing uses the database. */
  beforeStart: () => Promise<void>;
  /** The start takes longer than usual: the page at this address tells why, before there is a server. */
  onDelay?: (webOrigin: string) => void;
  /** The API server brings an older database up to date. */
  onUpgrade?: () => void;
  /** From then on nothing starts any more. */
  isQuitting: () => boolean;
  /** Called when the API server has ended without being asked to, with what has to be said beside that. */
  onFailure: (advice: string) => void;
}

/** What runs on the user's computer: the API server, and before it the web host that the page talks to. */
export class DesktopServices {
  readonly #needs: ServicesNeeds;
  readonly #dataRoot: string;
  #api: ChildProcess | undefined;
  #apiPort: number | undefined;
  #web: DesktopWeb | undefined;
  #webOrigin: string | undefined;
  #delay: string | undefined;
  #isUpgrading = false;
  #isDamaged = false;
  #isPaused = false;
  #start: { stop: AbortController; done: Promise<string | undefined> } | undefined;
  #stopped = Promise.resolve();

  constructor(needs: ServicesNeeds) {
    this.#needs = needs;
    this.#dataRoot = dataRoot(needs.environment);
    process.once('exit', () => {
      // An API server that outlives this process still writes: until it has ended, the data root stays locked.
      if (this.apiPid === undefined) needs.lock.releaseSync();
    });
  }

  /** Where the page is; nothing while the services are stopped. */
  get webOrigin(): string | undefined {
    return this.#webOrigin;
  }

  /** While a data operation works on the files of the data root. */
  get isPaused(): boolean {
    return this.#isPaused;
  }

  /** Nothing once the API server has ended. */
  get apiPid(): number | undefined {
    return this.#api && !hasEnded(this.#api) ? this.#api.pid : undefined;
  }

  get apiPort(): number | undefined {
    return this.#apiPort;
  }

  /** Says in words for the user what a start is busy with, when that takes its time. */
  tellDelay(words: string | undefined): void {
    // While a data operation works there is no start, and the page tells of it itself.
    if (this.#webOrigin === undefined) return;
    this.#delay = words;
    if (words) this.#needs.onDelay?.(this.#webOrigin);
  }

  /** Gives the web host's origin once the API server answers, or nothing when it was stopped before. */
  startServices(): Promise<string | undefined> {
    if (!this.#start) {
      const stop = new AbortController();
      this.#start = { stop, done: this.#stopped.then(() => this.#run(stop)) };
    }
    return this.#start.done;
  }

  stopServices(): Promise<void> {
    const start = this.#start;
    this.#start = undefined;
    start?.stop.abort();
    if (start) this.#stopped = start.done.catch(() => {}).then(() => this.#close());
    return this.#stopped;
  }

  /** For a data operation, which must not begin unless the API server has put everything in its place. */
  async pause(): Promise<void> {
    this.#isPaused = true;
    const api = this.#api;
    await this.stopServices();
    if (api && api.exitCode !== 0) {
      throw new BackupRefusal('源文件被占用：服务未正常关闭，请重启应用后重试');
    }
  }

  resume(): Promise<string | undefined> {
    this.#isPaused = false;
    return this.startServices();
  }

  async #run(stop: AbortController): Promise<string | undefined> {
    if (this.#needs.isQuitting()) return undefined;
    try {
      return await this.#launch(stop.signal);
    } catch (error) {
      stop.abort();
      await this.#close();
      // Only now: whoever stops or starts the services meanwhile has to wait until the API server has ended.
      if (this.#start?.stop === stop) this.#start = undefined;
      if (error === stop.signal.reason) return undefined;
      throw error;
    }
  }

  /** Looks after each step whether it has been stopped meanwhile: nothing may stay behind then. */
  async #launch(stop: AbortSignal): Promise<string> {
    const { environment, lock, log } = this.#needs;
    if (await isSwapUnsettled(this.#dataRoot)) throw new BackupRefusal('请先重启应用');
    const webOrigin = await this.#openWeb();
    stop.throwIfAborted();
    await this.#needs.beforeStart();
    this.#delay = undefined;
    stop.throwIfAborted();

    const api = await spawnNode(programFiles().apiServer, 'desktop-api', {
      process: this.#needs.scriptProcess(environment),
      dataRoot: this.#dataRoot,
      log,
    });
    this.#api = api;
    api.once('exit', () => {
      if (stop.aborted || this.#needs.isQuitting()) return;
      log('API exited unexpectedly');
      this.#needs.onFailure(this.#advice());
    });
    api.on('message', (news) => this.#hear(news));
    if (api.pid) await lock.attachApiPid(api.pid);
    await this.#becomesReady(api, webOrigin, stop);
    await this.#noteStart().catch(() => {});
    stop.throwIfAborted();
    return webOrigin;
  }

  /** The API server then finds in its environment and in the record which page it serves. */
  async #openWeb(): Promise<string> {
    const { environment, lock, startedAt, log } = this.#needs;
    const { launchId } = lock;
    const { apiPort: requestedApiPort, webPort: requestedWebPort } = requestedPorts(environment);
    const requestedOrigin = `http://127.0.0.1:${requestedWebPort}`;
    const auth = loadStandaloneAuth({ ...environment, WEB_ORIGIN: requestedOrigin }, this.#dataRoot);
    if (!auth) throw new Error('桌面壳需要启用现有独立版配置');
    this.#web = createDesktopWeb({
      clientFolder: programFiles().client,
      apiPort: () => this.#apiPort,
      delay: () => this.#delay,
      token: auth.token,
    });
    const { port: webPort, origin: webOrigin } = await this.#web.listen(requestedWebPort);
    this.#webOrigin = webOrigin;
    Object.assign(environment, {
      API_PORT: String(requestedApiPort),
      WEB_PORT: String(webPort),
      WEB_ORIGIN: webOrigin,
      WORKBENCH_LAUNCH_ID: launchId,
    });
    const ports = { requestedApiPort, requestedWebPort, webPort };
    await writeRuntime(
      { launchId, pid: process.pid, ...ports, webOrigin, startedAt: startedAt.toISOString() },
      environment,
    );
    log(`webPort=${portGiven(webPort, requestedWebPort)}`);
    return webOrigin;
  }

  #hear(news: unknown): void {
    if (news === 'damaged') this.#isDamaged = true;
    if (news === 'upgraded') this.#isUpgrading = false;
    if (news !== 'upgrading') return;
    this.#isUpgrading = true;
    this.#needs.log('upgrading the database');
    this.#needs.onUpgrade?.();
    // It stays on the page until the server answers: the first start on new tables takes longer too.
    this.tellDelay('正在升级数据，可能需要几分钟，请不要关机');
  }

  async #becomesReady(api: ChildProcess, webOrigin: string, stop: AbortSignal): Promise<void> {
    let giveUpAt = performance.now() + READY_LIMIT_MS;
    for (;;) {
      if (hasEnded(api)) {
        throw new Error(`API 启动失败，请查看 .data/logs/desktop-api.log${this.#advice()}`);
      }
      stop.throwIfAborted();
      // Given up in the middle of an upgrade, it would begin anew at every start.
      if (this.#isUpgrading) giveUpAt = performance.now() + READY_LIMIT_MS;
      if (performance.now() > giveUpAt) {
        throw new Error('服务未在 90 秒内就绪，请查看 .data/logs/desktop-api.log');
      }
      const record = await readRuntime(this.#needs.environment);
      if (record?.launchId === this.#needs.lock.launchId) this.#apiPort = record.apiPort;
      if (this.#apiPort && (await answers(`${webOrigin}/quendral/api/health/ready`))) return;
      await delay(READY_POLL_MS);
    }
  }

  /** What the user can do about an API server that has ended, where a new start alone would never help. */
  #advice(): string {
    if (isDiskFull(this.#dataRoot)) return '\n磁盘空间不足，请清理磁盘后重新打开。';
    if (holdsForeignFiles(join(this.#dataRoot, '.data'))) return `\n${unwritableText(this.#dataRoot)}`;
    if (!this.#isDamaged) return '';
    // A virus scanner or another user's start may keep the files from us for a while, and a backup is older than they are.
    return '\n数据库无法打开。请先重启电脑再试；仍打不开时文件可能已损坏，请将 .data 文件夹改名保留，重新打开后从备份恢复。';
  }

  /** For whoever looks into a slow start; the program itself never reads it. */
  async #noteStart(): Promise<void> {
    const { environment, startedAt, log } = this.#needs;
    const readyAt = new Date();
    const coldStartSeconds = (readyAt.getTime() - startedAt.getTime()) / 1000;
    log(`apiPort=${portGiven(this.#apiPort, requestedPorts(environment).apiPort)}`);
    const start = {
      pid: process.pid,
      apiPid: this.#api?.pid,
      apiPort: this.#apiPort,
      webPort: Number(environment.WEB_PORT),
      dataRoot: this.#dataRoot,
      compiled: true,
      coldStartSeconds,
      readyAt: readyAt.toISOString(),
    };
    await writeFileAtomically(
      join(this.#dataRoot, '.data/desktop/last-start.json'),
      JSON.stringify(start, null, 2),
    );
    log(`ready coldStartSeconds=${coldStartSeconds}`);
  }

  /** Ends the API server first: the page still gets its last answers. */
  async #close(): Promise<void> {
    if (this.#api) await stopChild(this.#api, this.#needs.log);
    await this.#web?.close();
    this.#api = undefined;
    this.#apiPort = undefined;
    this.#web = undefined;
    this.#webOrigin = undefined;
    this.#delay = undefined;
    this.#isUpgrading = false;
    this.#isDamaged = false;
  }
}

function isDiskFull(dataRoot: string): boolean {
  try {
    const { bavail, bsize } = statfsSync(dataRoot);
    return bavail * bsize < DISK_RESERVE_BYTES;
  } catch {
    // A drive that was unplugged.
    return false;
  }
}

/** After a single start with `sudo` some of the files belong to another user. */
function holdsForeignFiles(folder: string): boolean {
  const isForeign = (name: string) => {
    try {
      accessSync(join(folder, name), constants.R_OK | constants.W_OK);
      return false;
    } catch (error) {
      return hasErrorCode(error, 'EACCES', 'EPERM');
    }
  };
  try {
    return readdirSync(folder, { recursive: true, encoding: 'utf8' }).some(isForeign);
  } catch (error) {
    return hasErrorCode(error, 'EACCES', 'EPERM');
  }
}

function portGiven(port: number | undefined, requested: number): string {
  return port === requested ? `${port}` : `${port} requested=${requested} occupied; using next port`;
}

async function answers(url: string): Promise<boolean> {
  try {
    return (await fetch(url, { signal: AbortSignal.timeout(1500) })).ok;
  } catch {
    return false;
  }
}
