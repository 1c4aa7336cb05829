import { createHash } from 'node:crypto';

/** An id in the form of a UUID that the same key gives on every engine and machine. */
export function stableId(key: string, variant: '8' | 'a' = '8'): string {
  const hash = createHash('sha256').update(key).digest('hex');
  return [
    hash.slice(0, 8),
    hash.slice(8, 12),
    `5${hash.slice(13, 16)}`,
    `${variant}${hash.slice(17, 20)}`,
    hash.slice(20, 32),
  ].join('-');
}
