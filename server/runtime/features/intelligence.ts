import { automationSettings } from '../../db/automation/automation-settings.ts';
import { bindStores } from '../../db/bind-stores.ts';
import { analysedMessages } from '../../db/intelligence/analysed-messages.ts';
import { intelligenceRoutes } from '../../routes/intelligence.ts';
import { ConversationIntelligenceService } from '../../services/intelligence/intelligence-service.ts';
import type { Feature } from '../feature.ts';
import type { Foundation } from '../foundation.ts';

/** A message to an official number is analysed as it comes in; the other chats when somebody looks at them. */
export function intelligenceFeature(base: Foundation): Feature {
  const { database, repository, hooks } = base;
  const intelligence = new ConversationIntelligenceService({
    ...base,
    messages: bindStores(database, analysedMessages),
    automation: bindStores(database, automationSettings),
  });
  async function analyze(accountId: string, conversationId: string): Promise<void> {
    const account = await repository.accountOfAnyOwner(accountId);
    if (account?.provider !== 'meta' || !account.ownerUserId) return;
    await intelligence.analyzeConversation(account.ownerUserId, conversationId);
  }
  // The next look at the chat makes up for one that fails.
  hooks.inbound.push(({ accountId, conversationId }) => {
    analyze(accountId, conversationId).catch(() => {});
  });
  return { name: 'intelligence', routes: { '/api/v1': intelligenceRoutes({ ...base, intelligence }) } };
}
