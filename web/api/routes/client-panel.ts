import type { CatalogueProduct, ClientPanelSnapshot, ClientTask } from '../../../shared/crm/client-panel.ts';
import type {
  ClientOpportunity,
  classificationSchema,
  clientOpportunitySchema,
  clientTaskControlSchema,
  clientTaskPatchSchema,
  clientTaskSchema,
} from '../../../shared/crm/client-panel-inputs.ts';
import type { CustomerKind } from '../../../shared/crm/crm-workflow.ts';
import type { RequirementRecord } from '../../../shared/crm/requirement-state.ts';
import type { Choice, Merged } from '../../editing/merge-changes.ts';
import { type InputOf, request, withJson } from '../request.ts';

type TaskPatch = InputOf<typeof clientTaskPatchSchema>;

/** What is to do for a customer, and when. */
export type ClientStep = Pick<ClientTask, 'text' | 'dueAt'>;

const chat = (id: string) => `/v1/conversations/${id}`;
const task = (conversationId: string, id: string) => `${chat(conversationId)}/client-tasks/${id}`;

/** What stands beside an open chat. Every change gives all of it as it is then. */
export const clientPanelRoutes = {
  clientPanel: (id: string) => request<ClientPanelSnapshot>(`${chat(id)}/client-panel`),
  saveClientOpportunity: (
    id: string,
    change: Merged<ClientOpportunity> | Choice<ClientOpportunity, 'stageOverride'>,
  ) =>
    request<ClientPanelSnapshot>(
      `${chat(id)}/client-panel`,
      withJson<typeof clientOpportunitySchema>('PATCH', change),
    ),
  classifyClient: (id: string, kind: CustomerKind) =>
    request<ClientPanelSnapshot>(
      `${chat(id)}/classification`,
      withJson<typeof classificationSchema>('PATCH', { kind }),
    ),
  createClientTask: (id: string, input: InputOf<typeof clientTaskSchema>) =>
    request<ClientPanelSnapshot & { taskId: string }>(`${chat(id)}/client-tasks`, withJson('POST', input)),
  /** The conversation's own next step is a task under the conversation's id. */
  updateClientTask: (
    id: string,
    taskId: string,
    change: Merged<Partial<ClientStep>> | Choice<TaskPatch, 'done'>,
    note: Pick<TaskPatch, 'timeZone' | 'reason'> = {},
  ) =>
    request<ClientPanelSnapshot>(
      task(id, taskId),
      withJson<typeof clientTaskPatchSchema>('PATCH', { ...change, ...note }),
    ),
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
