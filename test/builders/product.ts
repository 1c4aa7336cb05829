import { mkdtempSync, rmSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { webBasePath } from '../../shared/web-paths.ts';
import { freePort } from '../engines/server-process.ts';

// The whole product in this process: the real API server with the demo's customers, and the real web host.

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
  throw new Error('Import the product first: this program would write into real data.');

export const pageAddress = `${WEB_ORIGIN}${webBasePath}/`;

export async function startProduct() {
  const runtime = await createAppRuntime(
    loadConfig({
      NODE_ENV: 'test',
      ALLOW_DEMO_PROVIDER: 'true',
      SEED_DEMO: 'true',
      WEB_ORIGIN,
      // The web pages of tests are on this machine.
      PRODUCT_IMPORT_ALLOW_PRIVATE_URLS: 'true',
      // Nobody outside is reached.
      WA_WEB_PROXY_URL: 'http://127.0.0.1:9/',
      META_PROXY_URL: 'http://127.0.0.1:9/',
      AMAP_BASE_URL: 'http://127.0.0.1:9',
      HSCIQ_BASE_URL: 'http://127.0.0.1:9',
      EXCHANGE_RATE_URL: 'http://127.0.0.1:9',
      EXCHANGE_RATE_BACKUP_URL: 'http://127.0.0.1:9',
    }),
  );
  await new Promise<void>((resolve) => runtime.server.listen(0, '127.0.0.1', resolve));
  const { port } = runtime.server.address() as AddressInfo;

  return {
    runtime,
    /** Starts the web host. It answers as before the API server's start while `isServing` says no. */
    async serveWeb(isServing = () => true) {
      const host = createDesktopWeb({
        clientFolder: join(applicationRoot, 'dist/web'),
        apiPort: () => (isServing() ? port : undefined),
        token: runtime.access.standalone?.token ?? '',
      });
      await host.listen(webPort);
      return host;
    },
    async close() {
      await runtime.close();
      rmSync(root, { recursive: true, force: true });
    },
  };
}
