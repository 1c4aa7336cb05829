import { mediaRoutes } from '../../routes/messages/media.ts';
import { messageRoutes } from '../../routes/messages/messages.ts';
import { sweepExpiredMedia } from '../expired-media.ts';
import type { Feature } from '../feature.ts';
import type { Foundation } from '../foundation.ts';

const HOUR_MS = 3_600_000;

export function messagesFeature(base: Foundation): Feature {
  let sweeping: NodeJS.Timeout | undefined;
  return {
    name: 'messages',
    routes: { '/api/v1': [messageRoutes(base), mediaRoutes(base)] },
    async start() {
      await sweepExpiredMedia(base);
      sweeping = setInterval(() => sweepExpiredMedia(base).catch(() => {}), HOUR_MS).unref();
    },
    stop: () => clearInterval(sweeping),
  };
}
