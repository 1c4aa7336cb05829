import type { AiDraftRepository } from '../../db/ai-drafts/ai-draft-repository.ts';
import { mediaRoutes } from '../../routes/messages/media.ts';
import { messageRoutes } from '../../routes/messages/messages.ts';
import { keepSweeping } from '../expired-media.ts';
import type { Feature } from '../feature.ts';
import type { Foundation } from '../foundation.ts';

export function messagesFeature(base: Foundation, drafts: AiDraftRepository): Feature {
  const needs = { ...base, drafts };
  let stopSweeping: (() => void) | undefined;
  return {
    name: 'messages',
    routes: { '/api/v1': [messageRoutes(needs), mediaRoutes(needs)] },
    start() {
      stopSweeping = keepSweeping(base);
    },
    stop: () => stopSweeping?.(),
  };
}
