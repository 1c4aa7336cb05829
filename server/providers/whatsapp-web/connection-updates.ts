import type { ConnectionState } from 'baileys';
import qrCode from 'qrcode';
import { takenNumber } from '../taken-number.ts';
import { phoneFromJid, phoneJidFromCandidates } from './addresses.ts';
import {
  forgetLogin,
  inMs,
  releaseSocket,
  showStatus,
  stayOffline,
  writeStatus,
} from './connection-status.ts';
import { queuePictures } from './contacts.ts';
import { scheduleFirstRequest } from './history-requests.ts';
import { endSocket, isLinked, statusOf, type WhatsAppSocket } from './library.ts';
import { RefusedConnection } from './library-failures.ts';
import { currentLinkCode } from './link-codes.ts';
import { closeLoginWindow, openLoginWindow } from './login-window.ts';
import { connectionLostText, reconnectLater } from './reconnect.ts';
import type { Session } from './sessions.ts';

/** WhatsApp's reasons for a close that need an answer of their own. */
const LOGGED_OUT = 401;
const TIMED_OUT = 408;
const REPLACED = 440;
const RESTART_REQUIRED = 515;

/** Once or twice, a connection of our own that was thought dead may be the reason. */
const MOST_REPLACEMENTS = 3;
const REPLACED_WITHIN_MS = 10 * 60_000;

type Connect = (session: Session) => Promise<void>;

/** Brings the account's status in line with what its connection reports. Only the latest connection counts. */
export async function applyUpdate(
  session: Session,
  socket: WhatsAppSocket,
  update: Partial<ConnectionState>,
  connect: Connect,
): Promise<void> {
  const isCurrent = () => session.socket === socket && !session.isOffline;
  if (isCurrent() && update.isNewLogin) await linkAccepted(session);
  const { creds } = socket.authState;
  // The library goes on making codes for a moment after one of them has linked the phone.
  if (isCurrent() && update.qr && !isLinked(creds)) {
    await showCode(session, currentLinkCode(update.qr, creds), isCurrent);
  }
  if (!isCurrent()) return;
  if (update.connection === 'open') {
    await opened(session, socket, isCurrent).catch((error) => {
      // Without its status the account would stay unusable behind an open connection. The next one tries again.
      void endSocket(socket, 'The account could not be brought online');
      throw error;
    });
  }
  if (update.connection === 'close') await closed(session, socket, update, connect);
}

async function linkAccepted(session: Session): Promise<void> {
  await session.needs.history.start(session.id);
  closeLoginWindow(session);
  delete session.info.pairingExpiresAt;
  session.needs.logger.info({ accountId: session.id }, 'WhatsApp pairing acknowledged');
}

async function showCode(session: Session, qr: string, isCurrent: () => boolean): Promise<void> {
  const { info, needs } = session;
  info.automaticStopped = false;
  openLoginWindow(session);
  info.qrExpiresAt = inMs(session, needs.config.waWebQrTimeoutMs);
  const qrDataUrl = await qrCode.toDataURL(qr, { width: 320, margin: 1 });
  if (!isCurrent()) return;
  const account = await writeStatus(session, 'waiting_qr', { qrDataUrl });
  if (!isCurrent()) return;
  needs.publish('account.qr.updated', session.id, account);
  needs.logger.info({ accountId: session.id }, 'WhatsApp QR refreshed');
}

async function opened(session: Session, socket: WhatsAppSocket, isCurrent: () => boolean): Promise<void> {
  const { repository, history, logger } = session.needs;
  const account = await repository.accountOfAnyOwner(session.id);
  if (account?.lastConnectedAt === null) await history.start(session.id);
  session.stopTimer('retry', 'login');
  session.isByCode = false;
  session.info = {};
  session.retries = 0;
  session.isLinked = isLinked(socket.authState.creds);

  const ownJid = phoneJidFromCandidates(socket.user?.id);
  const phone = phoneFromJid(ownJid);
  // Of two accounts that come online with one number, the second has to see the first one's decision.
  const taken = await session.shared.singly.run('numbers', async () => {
    const refusal = account && phone && (await takenNumber(repository, account, phone));
    if (!isCurrent()) return undefined;
    if (refusal) await refuseNumber(session, socket, phone, refusal.message);
    else {
      session.isConnected = true;
      await showStatus(session, 'connected', { phone });
    }
    return refusal;
  });
  if (taken || !isCurrent()) return;

  scheduleFirstRequest(session);
  const contacts = await repository.contactsOfAnyOwner(session.id);
  queuePictures(session, [
    ...(ownJid ? [ownJid] : []),
    ...contacts.map((contact) => contact.providerContactId),
  ]);
  logger.info({ accountId: session.id }, 'WhatsApp connected');
}

async function refuseNumber(
  session: Session,
  socket: WhatsAppSocket,
  phone: string,
  error: string,
): Promise<void> {
  stayOffline(session);
  releaseSocket(session);
  void endSocket(socket, 'WhatsApp number is active on another channel account');
  await showStatus(session, 'degraded', { phone, error });
}

async function closed(
  session: Session,
  socket: WhatsAppSocket,
  { isNewLogin, lastDisconnect }: Partial<ConnectionState>,
  connect: Connect,
): Promise<void> {
  const { info, needs } = session;
  releaseSocket(session);
  session.isLinked = isLinked(socket.authState.creds);
  const statusCode = statusOf(lastDisconnect?.error);
  const facts = { accountId: session.id, statusCode, registered: session.isLinked };
  needs.logger.warn(facts, 'WhatsApp connection closed');
  // After a lost line, it may be a login of our own that arrives late and replaces the next one.
  if (statusCode !== REPLACED) session.replacements = [];

  if (session.isByCode && !session.isLinked && !isNewLogin) {
    info.automaticStopped = true;
    info.pairingExpiresAt = inMs(session, 0);
    closeLoginWindow(session);
    await showStatus(session, 'degraded', { error: '电话号码关联连接已中断，请重新生成配对码。' });
  } else if (statusCode === LOGGED_OUT) {
    stayOffline(session);
    session.isLinked = false;
    session.retries = 0;
    session.info = {};
    await forgetLogin(session);
    await showStatus(session, 'logged_out', { error: 'WhatsApp logged out this linked device' });
  } else if (statusCode === REPLACED && isUsedElsewhere(session)) {
    stayOffline(session);
    const error = '此账号正在另一台电脑上使用。要在这里使用，请先退出那台电脑上的软件，再重新打开本软件。';
    await showStatus(session, 'degraded', { error });
  } else if (statusCode === RESTART_REQUIRED) {
    info.finishingLink = true;
    await showStatus(session, 'connecting');
    await reconnectLater(session, connect, { isLinking: true });
  } else {
    const refusal = refusalText(session, lastDisconnect?.error);
    await reconnectLater(session, connect, { refusal, reason: refusal ?? closeText(statusCode) });
  }
}

/**
 * Two computers have the same login, such as after a backup was restored on a new one. They would take the connection from
 * each other for ever, and each would get a part of what customers write.
 */
function isUsedElsewhere(session: Session): boolean {
  const now = session.shared.clock.now();
  session.replacements = [...session.replacements.filter((time) => time > now - REPLACED_WITHIN_MS), now];
  return session.replacements.length >= MOST_REPLACEMENTS;
}

/** What the user can do something about, or at least should know. */
function refusalText(session: Session, error: unknown): string | undefined {
  if (isProxyAway(session, error)) {
    return '代理没有运行，请启动代理程序，或在设置 → 接入与端口核对代理地址。';
  }
  if (!(error instanceof RefusedConnection)) return undefined;
  const { httpStatus } = error;
  if (httpStatus === 407) return '代理要求登录（407），请在设置 → 接入与端口核对代理的用户名和密码。';
  return `代理或 WhatsApp 暂时拒绝连接（${httpStatus}）。`;
}

/**
 * Such as after a move to another computer, to which the proxy's address came along. When WhatsApp is what refuses, the
 * proxy says so in other words.
 */
function isProxyAway({ dispatcher, shared }: Session, error: unknown): boolean {
  if (dispatcher === shared.direct) return false;
  // Of a SOCKS proxy there are words only, and of a name with two addresses only the code.
  const { code, message } = Object(Object(error).data);
  return `${code} ${message}`.includes('ECONNREFUSED');
}

function closeText(statusCode: number | undefined): string {
  if (statusCode === TIMED_OUT) {
    return '连接 WhatsApp 超时（408）。请确认当前网络或本机代理可访问 WhatsApp，再重新扫码。';
  }
  return statusCode ? `连接 WhatsApp 中断（${statusCode}），请检查网络后重试。` : connectionLostText;
}
