/** Without a QR code for this long, the login dialog shows its network hint. */
export const LOGIN_NETWORK_HINT_MS = 20_000;

/** Without a QR code for this long, the login dialog pauses the attempt and offers a retry. */
export const LOGIN_NO_QR_MS = 45_000;

const LOGIN_RETRY_DELAYS = [2_000, 5_000, 10_000, 20_000, 30_000] as const;

const REGISTERED_RETRY_DELAYS = [5_000, 15_000, 30_000, 60_000, 120_000, 300_000] as const;

/**
 * Milliseconds until the given reconnect attempt, counted from 1. Nothing means: stop trying. A registered session
 * never gives up, since its phone may be offline for days.
 */
export function sessionReconnectDelay(registered: boolean, attempt: number): number | undefined {
  if (!Number.isInteger(attempt) || attempt < 1) return undefined;
  if (registered) return REGISTERED_RETRY_DELAYS[attempt - 1] ?? REGISTERED_RETRY_DELAYS.at(-1);
  return LOGIN_RETRY_DELAYS[attempt - 1];
}
