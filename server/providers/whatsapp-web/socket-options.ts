import type { Agent } from 'node:https';
import { type AuthenticationState, Browsers, type UserFacingSocketConfig, type WAVersion } from 'baileys';
import type { ProxyAgents } from '../../network/proxy-agents.ts';
import { requestOptions } from './downloads.ts';
import type { HistoryFiles } from './history-files.ts';
import { keepingEncryption, watchedKeys } from './opened-messages.ts';
import { protocolLogger } from './protocol-logger.ts';
import { messageToRepeat } from './sent-messages.ts';
import type { Session } from './sessions.ts';

export function socketOptions(
  session: Session,
  connection: {
    auth: AuthenticationState;
    version: WAVersion;
    proxy: ProxyAgents | undefined;
    connectTimeoutMs: number;
    signal: AbortSignal;
    historyFiles: HistoryFiles;
  },
): UserFacingSocketConfig {
  const { auth, version, proxy, connectTimeoutMs, signal, historyFiles } = connection;
  const { config } = session.needs;
  // The library names the agent of a secure connection, but asks nothing of it that others lack.
  const agent = proxy?.agent as Agent | undefined;
  return {
    auth: { creds: auth.creds, keys: watchedKeys(session, auth.keys) },
    version,
    logger: protocolLogger(session),
    makeSignalRepository: keepingEncryption(session, auth.creds),
    browser: Browsers.macOS('Chrome'),
    syncFullHistory: true,
    // By itself the library leaves out the full history.
    shouldSyncHistoryMessage: (notice) => historyFiles.isDue(notice),
    markOnlineOnConnect: false,
    generateHighQualityLinkPreview: false,
    connectTimeoutMs,
    defaultQueryTimeoutMs: config.waWebDefaultQueryTimeoutMs,
    keepAliveIntervalMs: config.waWebKeepAliveIntervalMs,
    retryRequestDelayMs: config.waWebRetryRequestDelayMs,
    qrTimeout: config.waWebQrTimeoutMs,
    ...(agent && { agent, fetchAgent: agent }),
    options: { ...requestOptions(session.way, () => historyFiles.noteBroken()), signal },
    getMessage: (key) => messageToRepeat(session, key),
  };
}
