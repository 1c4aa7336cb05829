import { realtimeEventName } from '../../../shared/realtime-event.ts';
import { bindStores } from '../../db/bind-stores.ts';
import { conversationChoices } from '../../db/conversations/conversation-choices.ts';
import { conversationRoutes } from '../../routes/conversations.ts';
import { ConversationRows } from '../../services/conversations/conversation-rows.ts';
import type { Feature } from '../feature.ts';
import type { Foundation } from '../foundation.ts';

export function conversationsFeature(base: Foundation): Feature {
  const rows = new ConversationRows(base);
  return {
    name: 'conversations',
    routes: {
      '/api/v1': conversationRoutes({ ...base, choices: bindStores(base.database, conversationChoices) }),
    },
    start: () => void base.hub.events.on(realtimeEventName, rows.hear),
  };
}
