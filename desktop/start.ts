import { join } from 'node:path';
import { webBasePath } from '../shared/web-paths.ts';
import { readEnvFile } from '../tools/files/env-file.ts';
import { acquireInstanceLock } from '../tools/runtime/instance-lock.ts';
import { applicationRoot, dataRoot } from '../tools/runtime/roots.ts';
import { LocalServices } from './local-services.ts';

// Runs the local services from a terminal, for use in a browser. With the argument "demo" on customers to play with.
const isDemo = process.argv[2] === 'demo';
const environment = isDemo
  ? {
      ...localEnvironment(join(applicationRoot, 'dist/demo')),
      ALLOW_DEMO_PROVIDER: 'true',
      SEED_DEMO: 'true',
    }
  : localEnvironment(dataRoot());

try {
  const lock = await acquireInstanceLock(environment);
  process.once('exit', lock.releaseSync);
  const services = new LocalServices({
    environment,
    lock,
    onFailure: () => {
      fail('服务已停止，请查看 .data/logs/desktop-api.log');
      services.stop();
    },
  });
  process.on('SIGINT', () => services.stop());
  process.on('SIGTERM', () => services.stop());
  const origin = await services.start();
  if (origin) console.log(`Quorvel: ${origin}${webBasePath}/`);
} catch (error) {
  fail(error instanceof Error ? error.message : String(error));
}

function localEnvironment(root: string): NodeJS.ProcessEnv {
  const file = readEnvFile(join(root, '.env'));
  return {
    ...file,
    ...process.env,
    VORN_DATA_ROOT: root,
    // Not that of the terminal, which may be set for another program.
    NODE_ENV: file.NODE_ENV || 'development',
    HOST: '127.0.0.1',
    WHATSAPP_STANDALONE: 'true',
  };
}

/** The process ends by itself once everything is stopped. */
function fail(message: string): void {
  console.error(message);
  process.exitCode = 1;
}
