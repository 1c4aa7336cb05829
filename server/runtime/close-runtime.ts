import { once } from 'node:events';
import type { Server } from 'node:http';
import { endsWithin, systemClock } from '../../tools/clock.ts';
import { errorTypeOf } from '../../tools/error-code.ts';
import type { AppServices } from './build-services.ts';

/** The send queue gives what is on its way 15 s, and a database may have much to write. */
const LONG_LIMIT_MS = 20_000;
/** For each of the others: the process ends itself after 30 s, and the database has to be closed by then. */
const SERVICE_LIMIT_MS = 6000;
const CONNECTION_LIMIT_MS = 5000;

type ClosingServices = Pick<
  AppServices,
  'logger' | 'queue' | 'phoneHistory' | 'server' | 'hub' | 'channels' | 'network' | 'database'
>;

/** Stops the services in this order. One that fails, or does not come to an end, keeps no other from its turn. */
export async function closeRuntime(services: ClosingServices, limitMs = SERVICE_LIMIT_MS): Promise<void> {
  const { logger, queue, phoneHistory, server, hub, channels, network, database } = services;
  const steps: [service: string, stop: () => Promise<void>, ownLimitMs?: number][] = [
    ['send queue', () => queue.close(), LONG_LIMIT_MS],
    ['chat imports', () => phoneHistory.close()],
    ['connections', () => endConnections(server, () => hub.close())],
    ['channels', () => channels.shutdown()],
    ['network proxies', () => network.close()],
    ['database', () => database.close(), LONG_LIMIT_MS],
  ];
  const failures: unknown[] = [];
  for (const [service, stop, ownLimitMs = limitMs] of steps) {
    try {
      if (!(await endsWithin(systemClock, ownLimitMs, stop()))) throw new Error('The time is up');
    } catch (error) {
      logger.error({ service, errorType: errorTypeOf(error) }, 'service did not stop');
      failures.push(error);
    }
  }
  if (failures.length > 0) throw failures.at(-1);
}

/** Takes no new request, answers those it has, and cuts what is still open when the time is up. */
export async function endConnections(
  server: Server,
  closePages: () => void,
  limitMs = CONNECTION_LIMIT_MS,
): Promise<void> {
  const ended = server.listening ? once(server, 'close') : undefined;
  if (ended) server.close();
  closePages();
  // A connection that is kept alive becomes idle only after its last answer.
  const idle = setInterval(() => server.closeIdleConnections(), 50);
  const limit = setTimeout(() => server.closeAllConnections(), limitMs);
  await ended;
  clearInterval(idle);
  clearTimeout(limit);
}
