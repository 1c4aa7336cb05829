import { join } from 'node:path';
import { readEnvFile } from '../tools/files/env-file.ts';
import { desktopProxyDefaults } from './system-proxy.ts';

/** What the API server and the data workers find in their environment. The ports are added when they start. */
export async function buildChildEnvironment(needs: {
  dataRoot: string;
  environment: NodeJS.ProcessEnv;
  resolveProxy: (url: string) => Promise<string>;
}): Promise<NodeJS.ProcessEnv> {
  const file = readableEnvFile(join(needs.dataRoot, '.env'));
  const given = { ...file, ...needs.environment };
  return {
    WHATSAPP_STANDALONE: 'true',
    DATABASE_CLIENT: 'embedded',
    // Compiled scripts are kept for the next start, which saves a quarter of a second.
    NODE_COMPILE_CACHE: join(needs.dataRoot, '.data/cache/scripts'),
    ...given,
    VORN_DATA_ROOT: needs.dataRoot,
    DESKTOP_ACTIONS_ENABLED: 'true',
    // Not that of the terminal, which may be set for another program.
    NODE_ENV: file.NODE_ENV || 'development',
    HOST: '127.0.0.1',
    ...(await desktopProxyDefaults(needs.resolveProxy, given)),
  };
}

/** The API server reads the file too, and says what is wrong with it. */
function readableEnvFile(path: string): Record<string, string> {
  try {
    return readEnvFile(path);
  } catch {
    return {};
  }
}
