import { conversationRoutes } from '../../routes/conversations.ts';
import type { Feature } from '../feature.ts';
import type { Foundation } from '../foundation.ts';

export function conversationsFeature(base: Foundation): Feature {
  return { name: 'conversations', routes: { '/api/v1': conversationRoutes(base) } };
}
