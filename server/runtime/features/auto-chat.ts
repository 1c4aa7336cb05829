import { autoChatCandidates } from '../../db/auto-chat/auto-chat-candidates.ts';
import { autoChatDrafts } from '../../db/auto-chat/auto-chat-drafts.ts';
import { autoChatSettings } from '../../db/auto-chat/auto-chat-settings.ts';
import { bindStores } from '../../db/bind-stores.ts';
import { messageTexts } from '../../db/messages/message-texts.ts';
import { trainingProfiles } from '../../db/training/training-profiles.ts';
import { autoChatRoutes } from '../../routes/auto-chat.ts';
import type { CliEngine } from '../../services/agent-cli/cli-engine.ts';
import { AutoChatService } from '../../services/auto-chat/auto-chat-service.ts';
import { CrmClient } from '../../services/crm/crm-client.ts';
import type { ReceptionService } from '../../services/reception/reception-service.ts';
import type { TrainingLibraryService } from '../../services/training/training-library-service.ts';
import type { Feature } from '../feature.ts';
import type { Foundation } from '../foundation.ts';

/** The older of two ways to answer without a person. An owner uses one of them. */
export function autoChatFeature(
  base: Foundation,
  needs: { agent: CliEngine; library: TrainingLibraryService; reception: ReceptionService },
): Feature {
  const { config, database, hooks, logger } = base;
  const { crmBaseUrl: baseUrl, crmJwtSecret: jwtSecret, crmTimeoutMs: timeoutMs } = config;
  const autoChat = new AutoChatService({
    ...base,
    ...needs,
    cached: config.autoChatCache,
    // Also without its key: it tells the reader of a reply what is missing.
    crm: new CrmClient({ baseUrl, jwtSecret, timeoutMs }),
    settings: bindStores(database, autoChatSettings),
    drafts: bindStores(database, autoChatDrafts),
    candidates: bindStores(database, autoChatCandidates),
    profiles: bindStores(database, trainingProfiles),
    texts: bindStores(database, messageTexts),
    legacyAllowed: (accountId) => needs.reception.legacyAllowed(accountId),
  });
  hooks.inbound.push((message) => {
    autoChat.handleInbound(message).catch((error: unknown) => {
      const details = { event: 'auto_chat_inbound_failed', messageId: message.id, err: error };
      logger.warn(details, 'auto chat inbound handling failed');
    });
  });
  const routes = autoChatRoutes({
    ...base,
    autoChat,
    isTest: config.nodeEnv === 'test',
    receptionEnabled: async (owner) => (await needs.reception.settings(owner)).enabled,
  });
  return { name: 'auto-chat', routes: { '/api/v1': routes } };
}
