import { type AiDraftRepository, aiDraftRepository } from '../../db/ai-drafts/ai-draft-repository.ts';
import { bindStores } from '../../db/bind-stores.ts';
import type { KnowledgeRepository } from '../../db/knowledge/knowledge-repository.ts';
import { products } from '../../db/products/product-rows.ts';
import { aiDraftRoutes } from '../../routes/ai-drafts.ts';
import { AiDraftService } from '../../services/ai-drafts/ai-draft-service.ts';
import type { AfterSendStep } from '../../services/sending/queue-state.ts';
import type { Feature } from '../feature.ts';
import type { Foundation } from '../foundation.ts';

/** Whoever sends a text asks `drafts` whether its draft is still good; AI reception reads the summaries too. */
export function aiDraftsFeature(
  base: Foundation,
  knowledge: KnowledgeRepository,
): Feature & { drafts: AiDraftRepository; draftService: AiDraftService } {
  const { database, logger, hooks } = base;
  const drafts = aiDraftRepository(database);
  const draftService = new AiDraftService({
    ...base,
    drafts,
    knowledge,
    products: bindStores(database, products),
    logUsage: (usage) => logger.info(usage, 'ai_draft_usage'),
  });
  hooks.afterSend.push(noteSource(base, drafts));
  hooks.afterConversationRemoval.push((owner, conversation) => drafts.cancel(owner, conversation));
  hooks.beforeAccountRemoval.push(async (owner, _accountId, conversations) => {
    for (const conversation of conversations) await drafts.cancel(owner, conversation);
  });
  return {
    name: 'ai-drafts',
    drafts,
    draftService,
    stop: () => draftService.stop(),
    routes: { '/api/v1': aiDraftRoutes({ drafts, service: draftService }) },
  };
}

/** Ties a message that has left to the draft that it came from. */
function noteSource({ repository }: Foundation, drafts: AiDraftRepository): AfterSendStep {
  return async (send, message) => {
    const runId = send.command.aiDraftRunId;
    const owner = runId && (await repository.accountOfAnyOwner(message.accountId))?.ownerUserId;
    if (!runId || !owner) return message;
    await drafts.attach(owner, message.conversationId, runId, message.id);
    return (await repository.getMessage(owner, message.id)) ?? message;
  };
}
