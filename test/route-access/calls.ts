import type { AccessRow } from '../builders/access-world.ts';

/** Nothing is kept of a call. */
export async function rows(): Promise<AccessRow[]> {
  return [
    ['GET', '/call-transcribe/status', undefined, 200, 200],
    ['POST', '/call-transcribe/warm', undefined, 500, 500],
    ['POST', '/call-transcribe', { pcm: 'A'.repeat(16) }, 500, 500],
  ];
}
