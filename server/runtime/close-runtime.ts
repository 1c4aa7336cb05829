import { once } from 'node:events';
import type { Server } from 'node:http';
import { endsWithin, systemClock } from '../../tools/clock.ts';
import { errorTypeOf } from '../../tools/error-code.ts';
import type { Feature } from './feature.ts';
import type { Foundation } from './foundation.ts';

/** The process ends itself after 30 s, and the database has to be closed by then. */
const FEATURE_LIMIT_MS = 6000;
/** It may have much to write. */
const DATABASE_LIMIT_MS = 20_000;
const CONNECTION_LIMIT_MS = 5000;

/** Stops everything in good order. What fails, or does not come to an end, keeps no other from its turn. */
export async function closeRuntime(
  { logger, server, hub, database }: Pick<Foundation, 'logger' | 'server' | 'hub' | 'database'>,
  features: Feature[],
  limitMs = FEATURE_LIMIT_MS,
): Promise<void> {
  const failures: unknown[] = [];
  async function end(service: string, step: () => unknown, ownLimitMs = limitMs): Promise<void> {
    try {
      const work = Promise.resolve(step());
      if (!(await endsWithin(systemClock, ownLimitMs, work))) throw new Error('The time is up');
    } catch (error) {
      logger.error({ service, errorType: errorTypeOf(error) }, 'service did not stop');
      failures.push(error);
    }
  }
  await Promise.all(
    features.map((feature) => end(feature.name, () => feature.stop?.(), feature.stopLimitMs)),
  );
  await end('connections', () => endConnections(server, () => hub.close()));
  for (const feature of features.toReversed()) await end(feature.name, () => feature.close?.());
  await end('database', () => database.close(), DATABASE_LIMIT_MS);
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
