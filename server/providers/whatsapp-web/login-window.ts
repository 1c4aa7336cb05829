import { inMs, releaseSocket, showStatus, stayOffline } from './connection-status.ts';
import { endSocket, isLinked } from './library.ts';
import type { Session } from './sessions.ts';

/** Ends a login that nobody answers. Later QR codes of the same login don't prolong it. */
export function openLoginWindow(session: Session, ms: number, { isNew = false } = {}): void {
  if (session.hasTimer('login') && !isNew) return;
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
  const { socket, info } = session;
  const isAccepted = session.isLinked || (socket && isLinked(socket.authState.creds));
  if (session.isConnected || isAccepted) return;
  session.stopTimer('retry');
  info.automaticStopped = true;
  delete info.retryAt;
  if (retryOnly) {
    const error = '暂未获取二维码，已停止自动重试，可配置代理或手动重试。';
    await showStatus(session, socket ? 'connecting' : 'degraded', { error });
    return;
  }
  closeLoginWindow(session);
  stayOffline(session);
  releaseSocket(session);
  if (socket) void endSocket(socket, 'Login window expired; manual refresh required');
  const error = '关联等待已结束，请手动刷新二维码或重新生成配对码。';
  await showStatus(session, 'degraded', { error });
}
