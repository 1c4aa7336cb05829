import { DomainError } from '../../../shared/domain-error.ts';
import { isE164PhoneNumber } from '../../../shared/types.ts';
import { connect, connectableAccount, endConnection } from './connection.ts';
import { connectionCancelled, inMs, showStatus } from './connection-status.ts';
import type { WhatsAppSocket } from './library.ts';
import { newPairingCode } from './link-codes.ts';
import { CODE_LOGIN_MS, openLoginWindow } from './login-window.ts';
import type { Session } from './sessions.ts';

const READY_LIMIT_MS = 60_000;

export interface PairingCode {
  code: string;
  expiresAt: string;
}

/** Connects anew: a linked account with its login, another one with a new QR code or pairing code. */
export async function restart(session: Session, byCode = false): Promise<void> {
  await connectableAccount(session);
  session.isByCode = byCode;
  await Promise.all([
    endConnection(session, false),
    // Not "logged out": if the server stops right now, its next start has to bring the account back.
    showStatus(session, 'connecting', { qrDataUrl: null }),
  ]);
  session.info = {};
  await connect(session);
}

/** A code that the user types on the phone instead of scanning one. */
export async function requestPairingCode(session: Session, phone: string): Promise<PairingCode> {
  if (!isE164PhoneNumber(phone)) {
    const message = '请输入带国家码的完整手机号，例如 +8613800138000';
    throw new DomainError('INVALID_PAIRING_PHONE', 422, message);
  }
  if (session.isConnected) {
    throw new DomainError('ACCOUNT_ALREADY_CONNECTED', 409, '账号已连接，无需再次关联');
  }
  await restart(session, true);
  const socket = await readySocket(session);
  const code = await newPairingCode(socket, phone.slice(1), session.shared.clock).catch(() => '');
  if (code === undefined) {
    const message = 'WhatsApp 没有接受这个号码的配对码，请核对号码，稍后再试，或改用二维码关联';
    throw new DomainError('PAIRING_CODE_FAILED', 502, message);
  }
  if (!/^[A-Z0-9]{8}$/.test(code)) throw codeFailed();
  const expiresAt = inMs(session, CODE_LOGIN_MS);
  session.info.pairingExpiresAt = expiresAt;
  openLoginWindow(session, { isNew: true });
  return { code, expiresAt };
}

function codeFailed(): DomainError {
  return new DomainError('PAIRING_CODE_FAILED', 502, '配对码生成失败，请检查代理是否可用，然后重试');
}

/** WhatsApp takes a request for a code only after it has offered its first QR code. */
async function readySocket(session: Session): Promise<WhatsAppSocket> {
  const { clock } = session.shared;
  const deadline = clock.now() + READY_LIMIT_MS;
  while (clock.now() < deadline) {
    if (session.isOffline) throw connectionCancelled();
    if (session.socket?.ws.isOpen && session.info.qrExpiresAt) return session.socket;
    // The connection has broken, and no other will follow by itself.
    if (!session.socket && session.info.automaticStopped) throw codeFailed();
    await new Promise<void>((resolve) => clock.after(200, resolve));
  }
  throw new DomainError('PAIRING_CONNECT_TIMEOUT', 504, '关联连接超时，请在设置 → 网络检查代理后重试');
}
