import { mkdtempSync, rmSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Browser, chromium, type Page } from 'playwright';
import { afterAll, beforeAll, onTestFinished } from 'vitest';
import { webBasePath } from '../../shared/web-paths.ts';
import { chromiumPath } from '../engines/programs.ts';
import { freePort } from '../engines/server-process.ts';

// The whole product in this process: the real API server, the real web host and a real browser before them.

const root = mkdtempSync(join(tmpdir(), 'quorvel-root-'));
const webPort = await freePort();
const WEB_ORIGIN = `http://127.0.0.1:${webPort}`;
// Modules read these when they are loaded.
Object.assign(process.env, { VORN_DATA_ROOT: root, WHATSAPP_STANDALONE: 'true', WEB_ORIGIN });
const { loadConfig } = await import('../../server/config.ts');
const { createAppRuntime } = await import('../../server/runtime/create-runtime.ts');
const { createDesktopWeb } = await import('../../desktop/web-host.ts');
const { applicationRoot, projectRoot } = await import('../../tools/runtime/roots.ts');
if (projectRoot !== root)
  throw new Error('Import the workbench first: this test would write into real data.');

let browser: Browser;
let runtime: Awaited<ReturnType<typeof createAppRuntime>>;
let apiPort: number;

beforeAll(async () => {
  browser = await chromium.launch({ executablePath: chromiumPath ?? '' });
  const settings = {
    NODE_ENV: 'test',
    ALLOW_DEMO_PROVIDER: 'true',
    SEED_DEMO: 'true',
    WEB_ORIGIN,
    // Nobody outside is reached.
    WA_WEB_PROXY_URL: 'http://127.0.0.1:9/',
    META_PROXY_URL: 'http://127.0.0.1:9/',
  };
  runtime = await createAppRuntime(loadConfig(settings));
  await new Promise<void>((resolve) => runtime.server.listen(0, '127.0.0.1', resolve));
  apiPort = (runtime.server.address() as AddressInfo).port;
});

afterAll(async () => {
  await browser?.close();
  await runtime?.close();
  rmSync(root, { recursive: true, force: true });
});

/** The demo's accounts and customers behind a web host of the running test. The tests of a file share the records. */
export async function openWorkbench() {
  let isServing = true;
  async function serve() {
    const host = createDesktopWeb({
      clientFolder: join(applicationRoot, 'dist/web'),
      apiPort: () => (isServing ? apiPort : undefined),
      token: runtime.access.standalone?.token ?? '',
    });
    await host.listen(webPort);
    return host;
  }
  let web = await serve();
  onTestFinished(() => web.close());

  return {
    runtime,
    /** While false, the web host answers as it does before the API server has started. */
    setServing(isOn: boolean) {
      isServing = isOn;
    },
    /** Cuts every connection of the page, and takes new ones after the work is done. */
    async cutConnections(work: () => Promise<unknown>) {
      await web.close();
      await work();
      web = await serve();
    },
    async open(address = '', prepare?: (page: Page) => Promise<unknown>): Promise<Page> {
      const page = await browser.newPage({ viewport: { width: 1280, height: 860 }, locale: 'zh-CN' });
      onTestFinished(() => page.close());
      await prepare?.(page);
      await page.goto(`${WEB_ORIGIN}${webBasePath}/${address}`);
      return page;
    },
  };
}
