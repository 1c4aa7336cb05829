import type { CatalogueProduct, ClientPanelSnapshot } from '../../../shared/crm/client-panel.ts';
import type {
  classificationSchema,
  clientOpportunitySchema,
  clientTaskControlSchema,
  clientTaskPatchSchema,
  clientTaskSchema,
} from '../../../shared/crm/client-panel-inputs.ts';
import type { CustomerKind } from '../../../shared/crm/crm-workflow.ts';
import type { RequirementRecord } from '../../../shared/crm/requirement-state.ts';
import { type InputOf, request, withJson } from '../request.ts';

const chat = (id: string) => `/v1/conversations/${id}`;
const task = (conversationId: string, id: string) => `${chat(conversationId)}/client-tasks/${id}`;

/** What stands beside an open chat. Every change gives all of it as it is then. */
export const clientPanelRoutes = {
  clientPanel: (id: string) => request<ClientPanelSnapshot>(`${chat(id)}/client-panel`),
  saveClientOpportunity: (id: string, change: InputOf<typeof clientOpportunitySchema>) =>
    request<ClientPanelSnapshot>(`${chat(id)}/client-panel`, withJson('PATCH', change)),
  classifyClient: (id: string, kind: CustomerKind) =>
    request<ClientPanelSnapshot>(
      `${chat(id)}/classification`,
      withJson<typeof classificationSchema>('PATCH', { kind }),
    ),
  createClientTask: (id: string, input: InputOf<typeof clientTaskSchema>) =>
    request<ClientPanelSnapshot>(`${chat(id)}/client-tasks`, withJson('POST', input)),
  updateClientTask: (id: string, taskId: string, change: InputOf<typeof clientTaskPatchSchema>) =>
    request<ClientPanelSnapshot>(task(id, taskId), withJson('PATCH', change)),
  deleteClientTask: (id: string, taskId: string) =>
    request<ClientPanelSnapshot>(task(id, taskId), { method: 'DELETE' }),
  controlClientTask: (id: string, taskId: string, input: InputOf<typeof clientTaskControlSchema>) =>
    request<ClientPanelSnapshot>(`${task(id, taskId)}/control`, withJson('POST', input)),
  /** Null where nothing was written down yet. */
  conversationRequirements: (id: string) =>
    request<RequirementRecord | null>(`${chat(id)}/requirements-summary`),
  clientCatalogue: (id: string) =>
    request<{ text: string; products: CatalogueProduct[] }>(`${chat(id)}/client-panel/catalogue`),
};
