import type { AuthenticationCreds, WAVersion } from 'baileys';
import { DomainError } from '../../../shared/domain-error.ts';
import type { Account } from '../../../shared/types.ts';
import { errorTypeOf } from '../../../tools/error-code.ts';
import { proxyAddress } from '../../network/proxy-service.ts';
import { createEncryptedAuthState } from '../whatsapp-web-auth-store.ts';
import {
  connectionCancelled,
  forgetLogin,
  releaseSocket,
  showStatus,
  stayOffline,
} from './connection-status.ts';
import { applyUpdate } from './connection-updates.ts';
import { requestOptions } from './downloads.ts';
import { subscribe } from './events.ts';
import { HistoryFiles } from './history-files.ts';
import { endSocket, isLinked, whatsAppLibrary } from './library.ts';
import { heedLinkNotices } from './link-codes.ts';
import { reconnectLater } from './reconnect.ts';
import { repeat } from './repeats.ts';
import type { Session, Sessions } from './sessions.ts';
import { socketOptions } from './socket-options.ts';

const VERSION_LIMIT_MS = 10_000;

/** Ends when the account has a connection on its way; whether it opens, its status tells. */
export async function connect(session: Session): Promise<void> {
  // An attempt that was called off has to end first, or the account would have two connections.
  if (session.attempt && session.life.signal.aborted) await session.attempt.catch(() => {});
  if (session.shared.isClosing) throw connectionCancelled('WhatsApp Web provider is shutting down');
  if (session.attempt) return session.attempt;
  if (session.socket) return;
  session.stopTimer('retry');
  session.life = new AbortController();
  session.attempt = open(session).finally(() => {
    session.attempt = undefined;
  });
  return session.attempt;
}

async function open(session: Session): Promise<void> {
  const { signal } = session.life;
  const account = await connectableAccount(session);
  try {
    signal.throwIfAborted();
    const isReturning = session.isLinked && session.retries > 0;
    await showStatus(session, isReturning ? 'reconnecting' : 'connecting');
    signal.throwIfAborted();
    await openSocket(session, account, signal);
  } catch (error) {
    if (signal.aborted) throw signal.reason;
    // A login that can't be read is told with the account until its user links it anew.
    if (error instanceof DomainError && error.code !== 'SECRET_UNREADABLE') throw error;
    releaseSocket(session);
    const reason = (error instanceof Error && error.message) || 'Unable to connect';
    await reconnectLater(session, connect, { reason });
    throw error;
  }
}

export async function connectableAccount(session: Session): Promise<Account> {
  const account = await session.needs.repository.accountOfAnyOwner(session.id);
  if (account?.provider !== 'whatsapp_web') throw new Error('WhatsApp Web account not found');
  if (!account.riskAccepted) {
    const message = 'Non-official channel risk must be accepted before connecting';
    throw new DomainError('RISK_NOT_ACCEPTED', 409, message);
  }
  return account;
}

async function openSocket(session: Session, account: Account, signal: AbortSignal): Promise<void> {
  const { shared, info } = session;
  const { repository, encryption, network, config, logger } = session.needs;
  const { state, saveCreds } = await createEncryptedAuthState(
    session.id,
    repository,
    encryption,
    shared.logins,
  );
  const { creds } = state;
  session.writeLogin = shared.logins.writer(session.id);
  session.isLinked = isLinked(creds);
  if (dropUnfinishedPairing(session, creds)) await saveCreds();
  signal.throwIfAborted();

  const { url } = network.resolve(account.ownerUserId ?? 'u_admin', 'whatsapp');
  const proxy = network.forUrl(url);
  const { waWebConnectTimeoutMs: direct, waWebProxyConnectTimeoutMs: proxied } = config;
  const connectTimeoutMs = proxy ? Math.max(direct, proxied) : direct;
  info.connectTimeoutMs = connectTimeoutMs;
  session.dispatcher = proxy?.dispatcher ?? shared.direct;
  const { version, isLatest } = await clientVersion(session, signal);
  signal.throwIfAborted();
  if (!(await repository.accountOfAnyOwner(session.id))) {
    throw connectionCancelled('WhatsApp Web account was removed while connecting');
  }
  signal.throwIfAborted();

  const facts = {
    version,
    isLatest,
    proxied: proxy !== undefined,
    proxy: proxyAddress(url),
    connectTimeoutMs,
  };
  logger.info({ accountId: session.id, ...facts }, 'WhatsApp connection starting');
  session.hiddenPeople = new Set(await repository.listHiddenPeople(session.id));
  session.isHistoryComing = false;
  signal.throwIfAborted();
  const historyFiles = new HistoryFiles(session);
  const options = socketOptions(session, {
    auth: state,
    version,
    proxy,
    connectTimeoutMs,
    signal,
    historyFiles,
  });
  const socket = whatsAppLibrary.createSocket(options, (error) => {
    logger.warn({ accountId: session.id, errorType: errorTypeOf(error) }, 'WhatsApp client library failed');
  });
  session.socket = socket;
  session.lastSocket = socket;
  heedLinkNotices(session, socket);
  historyFiles.follow(socket);
  subscribe(session, socket, {
    saveCreds,
    handleUpdate: (update) => applyUpdate(session, socket, update, connect),
  });
  // Before the new messages, of which some may be from the same second.
  repeat(session);
}

/** A pairing code that was asked for before a restart, or has run out, never resumes by itself. */
function dropUnfinishedPairing({ info, shared }: Session, creds: AuthenticationCreds): boolean {
  const isUnderWay = Date.parse(info.pairingExpiresAt ?? '') > shared.clock.now();
  if (isLinked(creds) || !creds.pairingCode || isUnderWay) return false;
  delete creds.me;
  creds.pairingCode = undefined;
  creds.registered = false;
  return true;
}

async function clientVersion(
  session: Session,
  signal: AbortSignal,
): Promise<{ version: WAVersion; isLatest: boolean }> {
  const limit = new AbortController();
  const callOff = session.shared.clock.after(VERSION_LIMIT_MS, () => limit.abort());
  const stop = AbortSignal.any([signal, limit.signal]);
  try {
    return await whatsAppLibrary.clientVersion({ ...requestOptions(session.way), signal: stop });
  } finally {
    callOff();
  }
}

/** Ends the connection. A logout also ends the link with the phone and forgets the login. */
export async function disconnect(session: Session, logout: boolean): Promise<void> {
  const error = await endConnection(session, logout);
  if (logout) await forgetLogin(session);
  await showStatus(session, 'logged_out', { error });
}

const stillLinkedText = '账号当时离线，手机还保留着关联；请在手机 WhatsApp 的“已关联的设备”里移除它';

/** Gives why the phone could not be told of a logout. */
export async function endConnection(session: Session, logout: boolean): Promise<string | undefined> {
  const { socket, isConnected, isLinked: isOnPhone } = session;
  stayOffline(session);
  releaseSocket(session);
  session.retries = 0;
  session.isLinked = false;
  let error: string | undefined;
  if (logout && isOnPhone) {
    try {
      // Before the login is through, WhatsApp would take the logout for a part of that.
      if (!isConnected) throw new Error(stillLinkedText);
      await socket?.logout();
    } catch (failure) {
      error = (failure instanceof Error && failure.message) || 'Remote logout failed';
      session.report('logout', failure);
    }
  }
  if (socket) await endSocket(socket, 'Disconnected by operator');
  return error;
}

/** Lets an account come to rest whose records are about to go. */
export async function settleForRemoval(session: Session): Promise<void> {
  const { shared, id, needs } = session;
  stayOffline(session);
  await Promise.allSettled([session.attempt, session.contactRefresh]);
  await shared.updates.settled(id);
  await session.settled();
  await shared.contacts.settled(id);
  await needs.history.forgetAccount(id);
  shared.all.delete(id);
}

/** For the end of the server. Every account keeps its status, by which the next start knows whom to connect. */
export async function endAll(shared: Sessions): Promise<void> {
  const sessions = [...shared.all.values()];
  for (const session of sessions) stayOffline(session);
  await Promise.allSettled(sessions.map(({ attempt }) => attempt));
  await Promise.all(sessions.map(({ socket }) => socket && endSocket(socket, 'Service shutdown')));
  await Promise.all(sessions.map((session) => session.settled()));
  await Promise.all([shared.updates.idle(), shared.contacts.idle(), shared.singly.idle()]);
}
