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
 * Sweeps every hour until the function it gives is called. A start with a wrong date must not delete every copy, so the
 * first time is when a channel has told the right one, or after an hour in which none did.
 */
export function keepSweeping(needs: SweepNeeds, clock: Clock = systemClock): () => void {
  let callOff: (() => void) | undefined;
  let isStopped = false;
  function sweep(): void {
    if (isStopped) return;
    callOff?.();
    callOff = clock.after(HOUR_MS, sweep);
    // The next sweep tries again.
    sweepExpiredMedia(needs).catch(() => {});
  }
  callOff = clock.after(HOUR_MS, sweep);
  void chatTimeTold.then(sweep);
  return () => {
    isStopped = true;
    callOff?.();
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
