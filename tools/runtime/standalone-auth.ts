import { randomBytes } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { createFileOnce } from '../files/atomic-file.ts';
import { projectRoot } from './roots.ts';

/** What lets the desktop's own page in: the web host adds the token, the page never sees it. */
export interface StandaloneAuth {
  token: string;
  webOrigin: string;
}

/** Null outside standalone mode. The first call on a data root makes the token, all others read it. */
export function loadStandaloneAuth(
  environment: NodeJS.ProcessEnv = process.env,
  directory: string = projectRoot,
): StandaloneAuth | null {
  if (environment.WHATSAPP_STANDALONE !== 'true') return null;
  const webOrigin = loopbackOrigin(environment.WEB_ORIGIN?.trim() || 'http://127.0.0.1:5290');
  const token = environment.WHATSAPP_LOCAL_TOKEN?.trim() || storedToken(directory);
  if (!/^[0-9a-f]{64}$/i.test(token)) {
    throw new Error('Standalone token must contain exactly 64 hexadecimal characters');
  }
  return { token, webOrigin };
}

function loopbackOrigin(value: string): string {
  const url = new URL(value);
  const isWeb = url.protocol === 'http:' || url.protocol === 'https:';
  const isLoopback = ['127.0.0.1', 'localhost', '[::1]'].includes(url.hostname);
  if (!isWeb || !isLoopback || url.origin !== value) {
    throw new Error('Standalone WEB_ORIGIN must be a loopback HTTP(S) origin');
  }
  return value;
}

function storedToken(directory: string): string {
  const file = join(directory, '.data', 'standalone-api.token');
  if (!existsSync(file)) createFileOnce(file, randomBytes(32).toString('hex'));
  return readFileSync(file, 'utf8').trim();
}
