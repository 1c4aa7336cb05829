import { join } from 'node:path';
import { webBasePath } from '../shared/web-paths.ts';
import { dataRoot } from '../tools/runtime/roots.ts';
import { readRuntimeSync } from '../tools/runtime/runtime-record.ts';
import { backUpWhenDue, openDataSafety, startDelay } from './data-host.ts';
import { openDataRoot } from './data-root.ts';
import { DesktopServices } from './services.ts';
import { createShellLog } from './shell-log.ts';
import { terminalProxy } from './system-proxy.ts';

/** The program without its window: it runs the services for a browser, until the terminal ends it. */
export async function startInTerminal(): Promise<void> {
  let isRunning = false;
  let isQuitting = false;
  try {
    const root = dataRoot();
    const { environment, lock } = await openDataRoot(root, async () => 'DIRECT');
    environment.WA_WEB_PROXY_URL ||= terminalProxy(process.env);
    environment.META_PROXY_URL ||= terminalProxy(process.env);
    const log = createShellLog(() => root);
    const scriptProcess = (variables: NodeJS.ProcessEnv) => ({
      executable: process.execPath,
      environment: variables,
    });
    const dataSafety = await openDataSafety(scriptProcess, {
      dataRoot: root,
      defaultDirectory: join(root, 'backup'),
      environment: { ...environment },
      progress(percent, message) {
        tellOfBackup(percent, message);
        services.tellDelay(startDelay({ percent, message }));
      },
      log,
    });
    const services = new DesktopServices({
      environment,
      lock,
      startedAt: new Date(),
      log,
      scriptProcess,
      async beforeStart() {
        // Whoever runs a database server backs it up with the server's own tools.
        if (environment.DATABASE_CLIENT !== 'embedded') return;
        await backUpWhenDue({ dataSafety, dataRoot: root, environment, log });
      },
      isQuitting: () => isQuitting,
      onUpgrade: () => console.log('正在升级数据，可能需要几分钟…'),
      onFailure(advice) {
        if (isRunning) fail(`服务已停止，请查看 .data/logs/desktop-api.log${advice}`);
        services.stopServices();
      },
    });
    // The last one comes when the terminal's window is closed. Windows then leaves ten seconds.
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
      process.on(signal, () => {
        isQuitting = true;
        services.stopServices();
      });
    }
    const origin = await services.startServices();
    isRunning = origin !== undefined;
    if (origin) console.log(`Quorvel: ${origin}${webBasePath}/`);
  } catch (error) {
    const message = error instanceof Error ? error.message : String(error);
    const origin = message.startsWith('已在运行') && readRuntimeSync()?.webOrigin;
    fail(origin ? `${message}：${origin}${webBasePath}/` : message);
  }
}

/** It may take minutes, and perhaps no page is open that could tell. */
function tellOfBackup(percent: number, message: string): void {
  if (percent === 10) console.log('正在自动备份…');
  if (percent === 0) console.error(`自动备份失败：${message}`);
}

/** The process ends by itself once everything is stopped. */
function fail(message: string): void {
  console.error(message);
  process.exitCode = 1;
}
