import type {
  accountSchema,
  integrationPreferenceSchema,
  loginPauseSchema,
  metaAppSchema,
  metaConfigurationSchema,
  pairingSchema,
} from '../../../shared/accounts/account-inputs.ts';
import type {
  AccountRemovalImpact,
  AccountRemovalResult,
  accountRemovalSchema,
} from '../../../shared/accounts/account-removal.ts';
import type {
  IntegrationPreference,
  MetaApp,
  MetaConfiguration,
} from '../../../shared/accounts/channel-access.ts';
import type { Account } from '../../../shared/types.ts';
import type { Merged } from '../../editing/merge-changes.ts';
import { type InputOf, request, withJson } from '../request.ts';

/** The linked numbers: login, removal and access to Meta. */
export const accountRoutes = {
  accounts: () => request<Account[]>('/v1/accounts'),
  createAccount: (input: InputOf<typeof accountSchema>) =>
    request<Account>('/v1/accounts', withJson('POST', input)),
  connectAccount: (id: string) => request<Account>(`/v1/accounts/${id}/connect`, { method: 'POST' }),
  refreshLogin: (id: string) => request<Account>(`/v1/accounts/${id}/refresh-login`, { method: 'POST' }),
  pauseLogin: (id: string, retryOnly = false) =>
    request<Account>(
      `/v1/accounts/${id}/pause-login`,
      withJson<typeof loginPauseSchema>('POST', { retryOnly }),
    ),
  pairingCode: (id: string, phone: string) =>
    request<{ code: string; expiresAt: string }>(
      `/v1/accounts/${id}/pairing-code`,
      withJson<typeof pairingSchema>('POST', { phone }),
    ),
  logoutAccount: (id: string) => request<Account>(`/v1/accounts/${id}/logout`, { method: 'POST' }),
  accountRemovalImpact: (id: string) => request<AccountRemovalImpact>(`/v1/accounts/${id}/removal-impact`),
  removeLocalAccount: (id: string, input: InputOf<typeof accountRemovalSchema>) =>
    request<AccountRemovalResult>(`/v1/accounts/${id}/delete-local`, withJson('POST', input)),
  /** Only for one on which nothing hangs. */
  deleteAccount: (id: string) => request(`/v1/accounts/${id}`, { method: 'DELETE' }),
  syncContacts: (id: string) =>
    request<{ count: number; note?: string }>(`/v1/accounts/${id}/sync/contacts`, { method: 'POST' }),

  integrationPreference: () => request<IntegrationPreference>('/v1/integration/preference'),
  updateIntegrationPreference: (input: Merged<InputOf<typeof integrationPreferenceSchema>>) =>
    request<IntegrationPreference>('/v1/integration/preference', withJson('PUT', input)),
  metaApps: () => request<MetaApp[]>('/v1/meta/apps'),
  createMetaApp: (input: InputOf<typeof metaAppSchema>) =>
    request<MetaApp>('/v1/meta/apps', withJson('POST', input)),
  metaConfigurations: () => request<MetaConfiguration[]>('/v1/meta/configurations'),
  metaAccountConfiguration: (id: string) => request<MetaConfiguration>(`/v1/accounts/${id}/meta`),
  updateMetaAccountConfiguration: (id: string, input: Merged<InputOf<typeof metaConfigurationSchema>>) =>
    request<MetaConfiguration>(`/v1/accounts/${id}/meta`, withJson('PUT', input)),
};
