import type { ConnectionInfo } from '../../shared/types.ts';

/** Whole seconds until the instant, never below 0. */
export function secondsUntil(instant: string, now: number): number {
  return Math.max(0, Math.ceil((Date.parse(instant) - now) / 1000));
}

/** How long the QR code can still be scanned; the seconds are absent while nobody knows. */
export function qrCountdown(
  info: ConnectionInfo | undefined,
  now: number,
): { remaining: number | undefined; ended: boolean } {
  const left = [info?.qrExpiresAt, info?.loginExpiresAt]
    .map((instant) => secondsUntil(instant ?? '', now))
    .filter(Number.isFinite);
  const remaining = left.length > 0 ? Math.min(...left) : undefined;
  return { remaining, ended: info?.automaticStopped === true || remaining === 0 };
}
