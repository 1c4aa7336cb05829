import { DomainError } from '../../../shared/domain-error.ts';
import type { Account, AccountStatus } from '../../../shared/types.ts';
import type { Session } from './sessions.ts';

interface StatusDetails {
  phone?: string | null;
  /** Without it, the last code stays on the page until the account is online or logged out. */
  qrDataUrl?: string | null;
  error?: string | undefined;
}

/** Gives the account with the state of its login. The latest status lands last. */
export function writeStatus(
  session: Session,
  status: AccountStatus,
  details: StatusDetails = {},
): Promise<Account> {
  const { repository } = session.needs;
  return session.shared.statuses.run(session.id, async () => {
    const isSettled = status === 'connected' || status === 'logged_out';
    const lastCode = isSettled ? null : (await repository.accountOfAnyOwner(session.id))?.qrDataUrl;
    const account = await repository.updateAccountStatus(session.id, status, {
      qrDataUrl: lastCode,
      ...details,
    });
    return { ...account, connectionInfo: { ...session.info } };
  });
}

export async function showStatus(
  session: Session,
  status: AccountStatus,
  details?: StatusDetails,
): Promise<void> {
  const account = await writeStatus(session, status, details);
  session.needs.publish('account.connection.changed', session.id, account);
}

/** Why the work of an account ended early; never a reason to connect again. */
export function connectionCancelled(message = 'WhatsApp Web connection was cancelled'): DomainError {
  return new DomainError('CONNECTION_CANCELLED', 409, message);
}

/** Keeps the account offline until somebody connects it again. */
export function stayOffline(session: Session): void {
  session.life.abort(connectionCancelled());
  session.stopTimer('retry', 'login', 'replay', 'historyCheck', 'historyFiles');
}

/** Lets go of the connection, whose later updates no longer count. */
export function releaseSocket(session: Session): void {
  session.socket = undefined;
  session.isConnected = false;
}

/** Deletes the stored login. Messages that have come are stored first: their copies go with it. */
export async function forgetLogin(session: Session): Promise<void> {
  await session.settled();
  const { repository } = session.needs;
  await session.shared.logins.wipe(session.id, () => repository.deleteSessionValue(session.id));
}

/** The time so many ms from now. */
export function inMs(session: Session, ms: number): string {
  return new Date(session.shared.clock.now() + ms).toISOString();
}
