import { readJson } from './read-body.ts';

const LIMIT_BYTES = 1024 * 1024;

/**
 * What a public service answers, or null: whatever goes wrong, callers go on without it. Nothing is logged, since some of
 * these services take their key in the address.
 */
export async function askJson(address: string, limitMs: number): Promise<unknown> {
  try {
    const response = await fetch(address, {
      headers: { accept: 'application/json' },
      signal: AbortSignal.timeout(limitMs),
    });
    if (response.ok) return await readJson(response, LIMIT_BYTES, new Error('The answer is too long'));
    await response.body?.cancel();
    return null;
  } catch {
    return null;
  }
}
