import type { Logger } from 'pino';
import { errorTypeOf } from '../../tools/error-code.ts';
import type { Repository } from '../db/repository.ts';
import type { MediaStorageService } from '../services/messages/media-storage.ts';

/** Deletes the copies of attachments whose time is over. */
export async function sweepExpiredMedia(needs: {
  repository: Repository;
  media: MediaStorageService;
  logger: Logger;
}): Promise<void> {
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
    await repository.clearMessageMediaStorage(id);
  }
}
