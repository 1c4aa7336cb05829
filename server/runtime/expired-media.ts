import type { Logger } from 'pino';
import { type Clock, systemClock } from '../../tools/clock.ts';
import { errorTypeOf } from '../../tools/error-code.ts';
import { chatTimeTold } from '../db/chat-time.ts';
import type { Repository } from '../db/repository.ts';
import type { MediaStorageService } from '../services/messages/media-storage.ts';

interface SweepNeeds {
  repository: Repository;
  media: MediaStorageService;
  logger: Logger;
}

const HOUR_MS = 3_600_000;

/**
 * Sweeps every hour until the function it gives is called. With a wrong date every copy would be deleted for good: so it
 * begins once a channel has told the right one, or after an hour in which none was reached.
 */
export function keepSweeping(needs: SweepNeeds, clock: Clock = systemClock): () => void {
  let callOff = clock.after(HOUR_MS, sweep);
  let isStopped = false;
  function sweep(): void {
    if (isStopped) return;
    callOff();
    callOff = clock.after(HOUR_MS, sweep);
    // The next sweep tries again.
    sweepExpiredMedia(needs).catch(() => {});
  }
  void chatTimeTold.then(sweep);
  return () => {
    isStopped = true;
    callOff();
  };
}

/** Deletes the copies of attachments whose time is over. */
export async function sweepExpiredMedia(needs: SweepNeeds): Promise<void> {
  const { repository, media, logger } = needs;
  for (const { id, storageKey } of await repository.listExpiredMessageMedia()) {
    try {
      await media.remove(storageKey);
    } catch (error) {
      // A file that another program holds open must keep neither the server from starting nor the others from going.
      logger.warn(
        { messageId: id, errorType: errorTypeOf(error) },
        'expired attachment could not be deleted',
      );
      continue;
    }
    await repository.clearExpiredMessageMedia(id);
  }
}
