import { inMs, releaseSocket, showStatus, stayOffline } from './connection-status.ts';
import { endSocket } from './library.ts';
import type { Session } from './sessions.ts';

const QR_LOGIN_MS = 90_000;
export const CODE_LOGIN_MS = 60_000;

export const loginEndedText = '关联等待已结束，请手动刷新二维码或重新生成配对码。';

/** Ends a login that nobody answers. Later QR codes of the same login don't prolong it. */
export function openLoginWindow(session: Session, { isNew = false } = {}): void {
  if (session.hasTimer('login') && !isNew) return;
  const ms = session.isByCode ? CODE_LOGIN_MS : QR_LOGIN_MS;
  session.info.loginExpiresAt = inMs(session, ms);
  session.startTimer('login', ms, () => {
    void pauseLogin(session).catch(() => {});
  });
}

export function closeLoginWindow(session: Session): void {
  session.stopTimer('login');
  delete session.info.loginExpiresAt;
}

/**
 * Stops a login that the phone has not accepted yet: all of it, or only the automatic retries while a code may still
 * come.
 */
export async function pauseLogin(session: Session, retryOnly = false): Promise<void> {
  const { socket } = session;
  const { registered, account } = socket?.authState.creds ?? {};
  if (session.isConnected || session.isLinked || registered || account) return;
  if (retryOnly) {
    stopRetries(session);
    const error = '暂未获取二维码，已停止自动重试，可配置代理或手动重试。';
    await showStatus(session, socket ? 'connecting' : 'degraded', { error });
    return;
  }
  await endLogin(session, loginEndedText);
}

/** Until the user begins anew. */
export async function endLogin(session: Session, error: string): Promise<void> {
  const { socket, info } = session;
  if (info.pairingExpiresAt) info.pairingExpiresAt = inMs(session, 0);
  stopRetries(session);
  closeLoginWindow(session);
  stayOffline(session);
  releaseSocket(session);
  if (socket) void endSocket(socket, 'The login has ended; manual refresh required');
  await showStatus(session, 'degraded', { error });
}

function stopRetries(session: Session): void {
  session.stopTimer('retry');
  session.info.automaticStopped = true;
  delete session.info.retryAt;
}
