import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright';
import { onTestFinished } from 'vitest';
import { createDesktopWeb } from '../../desktop/web-host.ts';
import { webBasePath } from '../../shared/web-paths.ts';
import { applicationRoot } from '../../tools/runtime/roots.ts';
import { freePort } from '../engines/server-process.ts';
import { runtimeRecord, startProgram, until } from './api-process.ts';
import { launchBrowser } from './browser.ts';

/** The demo on this data root, with an API server in a process of its own, which can die without the page. */
export async function openRunningWorkbench(root: string, environment: Record<string, string> = {}) {
  const webPort = await freePort();
  const WEB_ORIGIN = `http://127.0.0.1:${webPort}`;
  const settings = {
    WEB_ORIGIN,
    WHATSAPP_STANDALONE: 'true',
    ALLOW_DEMO_PROVIDER: 'true',
    SEED_DEMO: 'true',
    ...environment,
  };
  let apiPort: number | undefined;

  async function startServer() {
    const started = await startProgram('server/main.ts', root, settings);
    const { program } = started;
    const record = await until(program, () => {
      const running = runtimeRecord(root);
      return running?.apiPid === program.pid ? running : undefined;
    });
    apiPort = record.apiPort;
    return started;
  }
  let server = await startServer();
  const token = readFileSync(join(root, '.data/standalone-api.token'), 'utf8');
  const web = createDesktopWeb({
    clientFolder: join(applicationRoot, 'dist/web'),
    apiPort: () => apiPort,
    token,
  });
  await web.listen(webPort);
  const browser = await launchBrowser();
  onTestFinished(async () => {
    await browser.close();
    await web.close();
  });

  return {
    async open(address = ''): Promise<Page> {
      const page = await browser.newPage();
      await page.goto(`${WEB_ORIGIN}${webBasePath}/${address}`);
      return page;
    },
    /** Ends the server where it stands, and starts the next one on what it leaves. */
    async crash() {
      server.program.kill('SIGKILL');
      await server.ended;
      server = await startServer();
    },
    async stop() {
      server.program.kill('SIGTERM');
      return (await server.ended).code;
    },
  };
}
