import type { Feature } from './feature.ts';
import { accountsFeature } from './features/accounts.ts';
import { agentCliFeature } from './features/agent-cli.ts';
import { aiDraftsFeature } from './features/ai-drafts.ts';
import { aiModelsFeature } from './features/ai-models.ts';
import { autoChatFeature } from './features/auto-chat.ts';
import { callsFeature } from './features/calls.ts';
import { channelsFeature } from './features/channels.ts';
import { contactsFeature } from './features/contacts.ts';
import { conversationsFeature } from './features/conversations.ts';
import { crmFeature } from './features/crm.ts';
import { dataHealthFeature } from './features/data-health.ts';
import { documentsFeature } from './features/documents.ts';
import { explanationsFeature } from './features/explanations.ts';
import { historyFeature } from './features/history.ts';
import { intelligenceFeature } from './features/intelligence.ts';
import { knowledgeFeature } from './features/knowledge.ts';
import { messagesFeature } from './features/messages.ts';
import { networkFeature } from './features/network.ts';
import { operationsFeature } from './features/operations.ts';
import { pricingFeature } from './features/pricing.ts';
import { productsFeature } from './features/products.ts';
import { quotationFeature } from './features/quotation.ts';
import { receptionFeature } from './features/reception.ts';
import { runtimeFeature } from './features/runtime.ts';
import { settingsFeature } from './features/settings.ts';
import { trainingFeature } from './features/training.ts';
import { translationFeature } from './features/translation.ts';
import type { Foundation } from './foundation.ts';

/**
 * All that the server does, in this order: each feature can be handed what those above it offer, answers a request that
 * they left alone, starts after them and is closed before them.
 */
export async function buildFeatures(base: Foundation): Promise<Feature[]> {
  const features: Feature[] = [];
  const add = <Built extends Feature>(feature: Built): Built => {
    features.push(feature);
    return feature;
  };

  const { agent } = add(agentCliFeature(base));
  add(callsFeature(base));
  add(networkFeature(base));
  add(runtimeFeature(base));
  add(operationsFeature(base));
  add(settingsFeature(base));
  const pricing = add(pricingFeature(base));
  const { productImages } = add(productsFeature(base, pricing.freight));
  add(quotationFeature(base, pricing, productImages));
  add(documentsFeature(base, pricing, productImages));
  add(dataHealthFeature(base));
  const { knowledge } = add(knowledgeFeature(base));
  const { library } = add(trainingFeature(base, agent));
  add(accountsFeature(base));
  add(contactsFeature(base));
  add(conversationsFeature(base));
  add(historyFeature(base));
  add(crmFeature(base, pricing));
  const { drafts } = add(aiDraftsFeature(base, knowledge));
  add(messagesFeature(base, drafts));
  add(intelligenceFeature(base));
  add(translationFeature(base));
  add(explanationsFeature(base));
  add(aiModelsFeature(base));
  const { reception } = add(receptionFeature(base, knowledge, productImages));
  add(autoChatFeature(base, { agent, library, reception }));
  // The last: whoever guards or hears messages has started by then.
  add(channelsFeature(base));
  return features;
}
