import type { AiProfile } from '../../../shared/ai-models/ai-profile.ts';
import type {
  AiEndpointAccess,
  defaultModelSchema,
  endpointAccessSchema,
  ModelEdit,
  modelCredentialsSchema,
  modelEditSchema,
  modelSetupSchema,
  newModelSchema,
} from '../../../shared/ai-models/model-inputs.ts';
import type { Merged } from '../../editing/merge-changes.ts';
import { type InputOf, request, withJson } from '../request.ts';

/** A test that fails is a refusal, with what went wrong as its message. */
export const aiModelRoutes = {
  aiProviders: () => request<AiProfile[]>('/v1/ai/providers'),
  testAiCredentials: (credentials: InputOf<typeof modelCredentialsSchema>) =>
    request<{ receipt: string }>('/v1/ai/providers/test', withJson('POST', credentials)),
  setupAiProvider: (input: InputOf<typeof modelSetupSchema>) =>
    request<AiProfile>('/v1/ai/setup', withJson('POST', input)),
  /** Without a test. */
  createAiProvider: (input: InputOf<typeof newModelSchema>) =>
    request<AiProfile>('/v1/ai/providers', withJson('POST', input)),
  /** Without a new key the stored one stays, but only for the address that it was given for. */
  editAiProvider: (id: string, input: Merged<Omit<ModelEdit, 'apiKey'>>, apiKey?: string) =>
    request<AiProfile>(
      `/v1/ai/providers/${id}`,
      withJson<typeof modelEditSchema>('PUT', { ...input, ...(apiKey && { apiKey }) }),
    ),
  testAiProvider: (id: string) => request(`/v1/ai/providers/${id}/test`, { method: 'POST' }),
  deleteAiProvider: (id: string) => request(`/v1/ai/providers/${id}`, { method: 'DELETE' }),
  defaultAiProvider: () => request<{ providerId: string | null }>('/v1/ai/default-provider'),
  setDefaultAiProvider: (providerId: string) =>
    request('/v1/ai/default-provider', withJson<typeof defaultModelSchema>('PUT', { providerId })),
  aiEndpointAccess: () => request<AiEndpointAccess>('/v1/ai/endpoint-access'),
  saveAiEndpointAccess: (allowPrivateAiEndpoints: boolean) =>
    request<AiEndpointAccess>(
      '/v1/ai/endpoint-access',
      withJson<typeof endpointAccessSchema>('PUT', { allowPrivateAiEndpoints }),
    ),
};
