import { webBasePath } from '../shared/web-paths.ts';
import { dataRoot } from '../tools/runtime/roots.ts';
import { openDataRoot } from './data-root.ts';
import { DesktopServices } from './services.ts';

/** The program without its window: it runs the services for a browser, until the terminal ends it. */
export async function startInTerminal(): Promise<void> {
  let isRunning = false;
  let isQuitting = false;
  try {
    const { environment, lock } = await openDataRoot(dataRoot(), async () => 'DIRECT');
    const services = new DesktopServices({
      environment,
      lock,
      startedAt: new Date(),
      log: () => {},
      scriptProcess: () => ({ executable: process.execPath, environment }),
      beforeStart: async () => {},
      isQuitting: () => isQuitting,
      onFailure() {
        if (isRunning) fail('服务已停止，请查看 .data/logs/desktop-api.log');
        services.stopServices();
      },
    });
    for (const signal of ['SIGINT', 'SIGTERM']) {
      process.on(signal, () => {
        isQuitting = true;
        services.stopServices();
      });
    }
    const origin = await services.startServices();
    isRunning = origin !== undefined;
    if (origin) console.log(`Quorvel: ${origin}${webBasePath}/`);
  } catch (error) {
    fail(error instanceof Error ? error.message : String(error));
  }
}

/** The process ends by itself once everything is stopped. */
function fail(message: string): void {
  console.error(message);
  process.exitCode = 1;
}
