import { accountRoutes } from './routes/accounts.ts';
import { aiDraftRoutes } from './routes/ai-drafts.ts';
import { aiModelRoutes } from './routes/ai-models.ts';
import { clientPanelRoutes } from './routes/client-panel.ts';
import { contactRoutes } from './routes/contacts.ts';
import { conversationRoutes } from './routes/conversations.ts';
import { customerRecordRoutes } from './routes/customer-records.ts';
import { customerRoutes } from './routes/customers.ts';
import { dataHealthRoutes } from './routes/data-health.ts';
import { documentRoutes } from './routes/documents.ts';
import { historyRoutes } from './routes/history.ts';
import { knowledgeRoutes } from './routes/knowledge.ts';
import { messageRoutes } from './routes/messages.ts';
import { pricingRoutes } from './routes/pricing.ts';
import { productRoutes } from './routes/products.ts';
import { quotationRoutes } from './routes/quotation.ts';
import { receptionRoutes } from './routes/reception.ts';
import { runtimeRoutes } from './routes/runtime.ts';
import { settingsRoutes } from './routes/settings.ts';
import { translationRoutes } from './routes/translation.ts';

/** Everything the page asks of the API server, one function for each route. They work without the object too. */
export const apiClient = joined(
  runtimeRoutes,
  accountRoutes,
  contactRoutes,
  customerRoutes,
  conversationRoutes,
  customerRecordRoutes,
  clientPanelRoutes,
  messageRoutes,
  historyRoutes,
  settingsRoutes,
  productRoutes,
  pricingRoutes,
  documentRoutes,
  dataHealthRoutes,
  quotationRoutes,
  knowledgeRoutes,
  aiModelRoutes,
  aiDraftRoutes,
  translationRoutes,
  receptionRoutes,
);

export type ApiClient = typeof apiClient;

/** All routes in one object. Of two functions with one name the later would win in silence, so they don't compile. */
function joined<Parts extends object[]>(...parts: Parts & Distinct<Parts>): Joined<Parts> {
  return Object.assign({}, ...parts);
}

type Joined<Parts> = Parts extends [infer First, ...infer Rest] ? First & Joined<Rest> : unknown;
type Distinct<Parts, Taken = never> = Parts extends [infer First, ...infer Rest]
  ? [{ [Name in keyof First & Taken]: 'taken by an earlier part' }, ...Distinct<Rest, Taken | keyof First>]
  : [];
