import type { Logger } from 'pino';
import { type NetworkProxyService, networkSourceLabels } from '../network/proxy-service.ts';

/** Tells in the log which way the owner's accounts take. Addresses come without their logins. */
export function logNetworkStatus(
  { logger, network }: { logger: Logger; network: NetworkProxyService },
  owner: string,
): void {
  const { whatsapp, meta } = network.status(owner);
  const source = networkSourceLabels[whatsapp.source];
  const line = `代理来源=${source} 地址=${whatsapp.address}（不含凭据）`;
  logger.info({ event: 'network_proxy', whatsapp, meta }, line);
}
