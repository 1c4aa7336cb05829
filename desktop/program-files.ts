import { join } from 'node:path';
import { applicationRoot } from '../tools/runtime/roots.ts';

/** Files that the program starts or shows. It runs from its sources; a packaged copy names its built files here. */
export function programFiles() {
  return {
    apiServer: join(applicationRoot, 'server/main.ts'),
    dataWorker: join(applicationRoot, 'desktop/data-worker/worker.ts'),
    client: join(applicationRoot, 'dist/web'),
    // Windows picks the size that fits from its kind of file; the others read no such file.
    icon: join(applicationRoot, 'resources/artwork', process.platform === 'win32' ? 'icon.ico' : 'icon.png'),
  };
}
