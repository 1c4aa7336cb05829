import type { AiDraftRepository } from '../../db/ai-drafts/ai-draft-repository.ts';
import { mediaRoutes } from '../../routes/messages/media.ts';
import { messageRoutes } from '../../routes/messages/messages.ts';
import { sweepExpiredMedia } from '../expired-media.ts';
import type { Feature } from '../feature.ts';
import type { Foundation } from '../foundation.ts';

const HOUR_MS = 3_600_000;

export function messagesFeature(base: Foundation, drafts: AiDraftRepository): Feature {
  const needs = { ...base, drafts };
  let sweeping: NodeJS.Timeout | undefined;
  return {
    name: 'messages',
    routes: { '/api/v1': [messageRoutes(needs), mediaRoutes(needs)] },
    async start() {
      await sweepExpiredMedia(base);
      sweeping = setInterval(() => sweepExpiredMedia(base).catch(() => {}), HOUR_MS).unref();
    },
    stop: () => clearInterval(sweeping),
  };
}
