import { type RealtimeEvent, realtimeEventName } from '../../../shared/realtime-event.ts';
import { type Clock, systemClock } from '../../../tools/clock.ts';
import { autoChatSettings } from '../../db/auto-chat/auto-chat-settings.ts';
import { bindStores } from '../../db/bind-stores.ts';
import { customerRequirements } from '../../db/crm/customer-requirements-repository.ts';
import type { KnowledgeRepository } from '../../db/knowledge/knowledge-repository.ts';
import { receptionRepository } from '../../db/reception/reception-repository.ts';
import { receptionRoutes } from '../../routes/reception.ts';
import type { ProductImageStore } from '../../services/products/product-image-store.ts';
import { ReceptionService } from '../../services/reception/reception-service.ts';
import type { Feature } from '../feature.ts';
import type { Foundation } from '../foundation.ts';

/** Hears every live message from the start on, and guards its own replies until the queue is closed. */
export function receptionFeature(
  base: Foundation,
  knowledge: KnowledgeRepository,
  productImages: ProductImageStore,
  clock: Clock = systemClock,
): Feature & { reception: ReceptionService } {
  const { database, channels, hooks, hub } = base;
  const reception = new ReceptionService({
    ...base,
    knowledge,
    productImages,
    store: receptionRepository(database),
    requirements: bindStores(database, customerRequirements),
    stopAutoChat: bindStores(database, autoChatSettings).stopAutoChat,
    clock,
  });
  channels.setReception(reception);
  hooks.afterConversationRemoval.push((owner, id) => reception.forgetChat(owner, id));
  hooks.beforeAccountRemoval.push((_owner, ...account) => reception.suspendAccount(...account));
  hooks.afterRefusedRemoval.push((accountId) => reception.resumeAccount(accountId));
  hooks.afterAccountRemoval.push(({ owner, accountId }) => reception.forgetAccount(owner, accountId));

  // None of them ever fails, and nobody waits for them.
  function hear({ eventType, data }: RealtimeEvent): void {
    if (eventType === 'message.live') reception.handleLive(data);
    if (eventType === 'message.received' || eventType === 'message.accepted') reception.handleStored(data);
    if (eventType === 'account.connection.changed' && data.status !== 'connected') {
      reception.accountDisconnected(data.id);
    }
  }
  return {
    name: 'reception',
    reception,
    routes: { '/api/v1': receptionRoutes({ reception }) },
    async start() {
      await reception.initialize();
      hub.events.on(realtimeEventName, hear);
    },
    // Still hears what the channels store while they close: it may count as read, and no later start would find it.
    stop: () => reception.stop(),
    close: () => reception.close(),
  };
}
