import { autoChatSettings } from '../../db/auto-chat/auto-chat-settings.ts';
import { bindStores } from '../../db/bind-stores.ts';
import { messageTexts } from '../../db/messages/message-texts.ts';
import { knowledgeSubscriptions } from '../../db/training/knowledge-subscriptions.ts';
import { trainingLibrary } from '../../db/training/training-library.ts';
import { trainingProfiles } from '../../db/training/training-profiles.ts';
import { trainingRoutes } from '../../routes/training.ts';
import type { CliEngine } from '../../services/agent-cli/cli-engine.ts';
import { TrainingLibraryService } from '../../services/training/training-library-service.ts';
import { TrainingService } from '../../services/training/training-service.ts';
import type { Feature } from '../feature.ts';
import type { Foundation } from '../foundation.ts';

/** How the owner writes, and what automatic replies may say. */
export function trainingFeature(
  base: Foundation,
  agent: CliEngine,
): Feature & { library: TrainingLibraryService } {
  const { database } = base;
  const profiles = bindStores(database, trainingProfiles);
  const store = bindStores(database, trainingLibrary, knowledgeSubscriptions);
  const library = new TrainingLibraryService({ ...base, library: store, profiles });
  const training = new TrainingService({
    ...base,
    profiles,
    agent,
    texts: bindStores(database, messageTexts),
    autoChat: bindStores(database, autoChatSettings),
  });
  const routes = trainingRoutes({ ...base, training, library, subscriptions: store });
  return { name: 'training', library, routes: { '/api/v1/training': routes } };
}
