import { pino } from 'pino';
import { errorTypeOf } from '../tools/error-code.ts';
import { acquireInstanceLock, type InstanceLock, inheritedInstance } from '../tools/runtime/instance-lock.ts';
import { listenWithFallback } from '../tools/runtime/listen-with-fallback.ts';
import { type RuntimeMetadata, writeRuntime } from '../tools/runtime/runtime-record.ts';
import { type AppConfig, loadConfig } from './config.ts';
import { folderRefusals } from './db/engine/database-folder.ts';
import { type AppRuntime, createAppRuntime } from './runtime/create-runtime.ts';
import { logOutput } from './runtime/log-output.ts';

// The API server as a process: started by the desktop, by hand or by a service manager, and stopped in good order.

// Programs that this process starts would inherit it. Those built on the desktop's framework would run as bare scripts.
delete process.env.ELECTRON_RUN_AS_NODE;
delete process.env.NODE_COMPILE_CACHE;

const STOP_LIMIT_MS = 30_000;
const logger = pino({}, logOutput);
let lock: InstanceLock | undefined;
let runtime: AppRuntime | undefined;
let stopping: Promise<void> | undefined;

const started = start();
try {
  await started;
} catch (error) {
  logger.fatal({ errorType: errorTypeOf(error), reason: ownWords(error) }, failureText(error));
  const damages = [folderRefusals.damaged, folderRefusals['other files']];
  if (damages.includes(ownWords(error) ?? '')) await tellShell('damaged');
  await stop().catch(() => {});
  process.exit(1);
}

/** A stop that is asked for meanwhile ends it after the build. */
async function start(): Promise<void> {
  const config = loadConfig();
  const { host, port: requestedPort } = config;
  const launch = (await inheritedInstance()) ?? (await beginLaunch(config));
  // A server that a child of this process starts belongs to another launch.
  delete process.env.WORKBENCH_LAUNCH_ID;
  listenForStop();

  runtime = await createAppRuntime(config, tellShell);
  if (stopping) return;
  runtime.database.breakdown?.then(giveUp);
  const port = await listenWithFallback(runtime.server, requestedPort, host);
  await writeRuntime({ ...launch, apiPid: process.pid, apiPort: port });
  const message = port === requestedPort ? 'API listening' : 'API 端口被占用，已顺延';
  logger.info({ host, requestedPort, port }, message);
}

/** What the shell can't see for itself. Ends once it is told: the database may keep this process busy then. */
async function tellShell(news: 'upgrading' | 'upgraded' | 'damaged'): Promise<void> {
  if (process.connected) await new Promise((resolve) => process.send?.(news, resolve));
}

/** For a server that no shell has started: it keeps others off the data root itself. */
async function beginLaunch({ port, webOrigin }: AppConfig): Promise<RuntimeMetadata> {
  lock = await acquireInstanceLock();
  process.once('exit', lock.releaseSync);
  return { launchId: lock.launchId, pid: process.pid, requestedApiPort: port, webOrigin };
}

function listenForStop(): void {
  process.on('SIGINT', requestStop);
  process.on('SIGTERM', requestStop);
  // The terminal's window was closed.
  process.on('SIGHUP', requestStop);
  process.on('message', (message) => {
    if (message === 'shutdown') requestStop();
  });
  const belongsToShell = lock === undefined;
  if (!belongsToShell) return;
  process.once('disconnect', requestStop);
  // The shell may have gone while this process was loading.
  if (process.connected === false) requestStop();
}

/**
 * Nothing can be stored any more, and whatever a customer writes is lost once a channel has confirmed it. So this ends at
 * once: until somebody starts the process again, the channels keep it for us.
 */
function giveUp({ message: reason }: Error): void {
  logger.fatal(
    { reason },
    'the database has broken down, probably on a full disk: make room and start again',
  );
  process.exit(1);
}

/** Does not wait for the process to end by itself: libraries leave timers behind that would hold it for a minute. */
function requestStop(): void {
  stop().then(
    () => process.exit(0),
    (error: unknown) => {
      logger.fatal({ errorType: errorTypeOf(error) }, 'service shutdown failed');
      process.exit(1);
    },
  );
}

/** Closes everything once, however often it is asked for. */
function stop(): Promise<void> {
  stopping ??= close();
  return stopping;
}

async function close(): Promise<void> {
  const watchdog = setTimeout(() => process.exit(1), STOP_LIMIT_MS);
  try {
    await started.catch(() => {});
    await runtime?.close();
  } finally {
    clearTimeout(watchdog);
    await lock?.release();
    if (process.connected) process.disconnect();
  }
}

function failureText(error: unknown): string {
  const words = ownWords(error);
  return words?.startsWith('已在运行') ? words : 'service startup failed';
}

/** What our own checks say of settings and files. Errors of libraries are left out: they may hold addresses and keys. */
function ownWords(error: unknown): string | undefined {
  const isOurs = error instanceof Error && error.constructor === Error && !('code' in error);
  return isOurs ? error.message : undefined;
}
