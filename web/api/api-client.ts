import { accountRoutes } from './routes/accounts.ts';
import { aiModelRoutes } from './routes/ai-models.ts';
import { contactRoutes } from './routes/contacts.ts';
import { conversationRoutes } from './routes/conversations.ts';
import { historyRoutes } from './routes/history.ts';
import { messageRoutes } from './routes/messages.ts';
import { runtimeRoutes } from './routes/runtime.ts';
import { settingsRoutes } from './routes/settings.ts';
import { translationRoutes } from './routes/translation.ts';

/** Everything the page asks of the API server, one function for each route. They work without the object too. */
export const apiClient = {
  ...runtimeRoutes,
  ...accountRoutes,
  ...contactRoutes,
  ...conversationRoutes,
  ...messageRoutes,
  ...historyRoutes,
  ...settingsRoutes,
  ...aiModelRoutes,
  ...translationRoutes,
};

export type ApiClient = typeof apiClient;
