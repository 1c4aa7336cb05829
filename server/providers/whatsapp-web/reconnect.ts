import { sessionReconnectDelay } from '../../../shared/accounts/network.ts';
import { inMs, showStatus, stayOffline } from './connection-status.ts';
import { closeLoginWindow } from './login-window.ts';
import type { Session } from './sessions.ts';

/** WhatsApp asks a device that has just been linked to come back at once. */
const LINKING_DELAY_MS = 300;

export const connectionLostText = '连接 WhatsApp 中断，请检查网络后重试。';

type Connect = (session: Session) => Promise<void>;

interface Failure {
  /** What a login shows that doesn't succeed. */
  reason?: string;
  /** Who has refused the connection, which a linked account shows too. */
  refusal?: string | undefined;
  isLinking?: boolean;
}

/**
 * Connects again after a while, ever later. A linked account never gives up; a login that does not succeed does, and shows
 * the reason. Several reports of one failure share the timer.
 */
export async function reconnectLater(
  session: Session,
  connect: Connect,
  { reason = connectionLostText, refusal, isLinking = false }: Failure = {},
): Promise<void> {
  const { info, isLinked } = session;
  if (session.isOffline || session.hasTimer('retry') || (!isLinked && info.automaticStopped)) return;
  const attempt = session.retries + 1;
  const delayMs = isLinking ? LINKING_DELAY_MS : sessionReconnectDelay(isLinked, attempt);
  if (delayMs === undefined) {
    info.automaticStopped = true;
    delete info.retryAt;
    await showStatus(session, 'degraded', { error: reason });
    return;
  }
  if (isLinked) {
    closeLoginWindow(session);
    info.automaticStopped = false;
  }
  info.retryAt = inMs(session, delayMs);
  session.startTimer('retry', delayMs, () => {
    delete info.retryAt;
    reconnect(session, connect).catch(() => reconnectLater(session, connect).catch(() => {}));
  });
  if (isLinking) return;
  session.retries = attempt;
  info.retryAttempt = attempt;
  const seconds = delayMs / 1000;
  const outage = `网络中断，正在重连（第 ${attempt} 次，${seconds} 秒后）`;
  const error = isLinked ? [outage, refusal].filter(Boolean).join('：') : reason;
  await showStatus(session, 'reconnecting', { error });
}

async function reconnect(session: Session, connect: Connect): Promise<void> {
  if (session.isOffline) return;
  const account = await session.needs.repository.accountOfAnyOwner(session.id);
  const mayConnect =
    account?.provider === 'whatsapp_web' &&
    account.riskAccepted &&
    !['logged_out', 'credential_invalid', 'unconfigured'].includes(account.status);
  if (session.isOffline) return;
  if (mayConnect) await connect(session);
  else stayOffline(session);
}
