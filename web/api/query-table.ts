import { apiClient } from './api-client.ts';
import { ownQuery, query, queryOf } from './query-families.ts';

export { familiesAfter, familiesIn, liveFamilies } from './query-families.ts';

/**
 * All that the page reads: each entry names a family of keys, what reads it, and what makes it old. A screen shows it
 * with `useQuery(queries.accounts)`. A family that is not named here does not compile as the key of a query.
 */
export const queries = {
  startup: queryOf('startup-ready', (_attempt: number) => apiClient.ready()),
  health: ownQuery('health'),
  capabilities: query('capabilities', apiClient.capabilities),
  runtime: query('workbench-runtime', apiClient.runtimeInfo),
  network: query('network-settings', apiClient.networkSettings),
  loginNetworkCheck: query('login-network-check', () => apiClient.testNetworkProxy({ target: 'whatsapp' })),
  // A send that stopped or went through shows in the notices, whatever the event is about.
  operationSafety: query('operation-safety', apiClient.operationStatus, { events: { '*': 'again' } }),
  applicationUpdate: query('application-update', apiClient.updateStatus),
  workbenchSettings: query('workbench-settings', apiClient.workbenchSettings),
  dataSafety: ownQuery('data-safety'),

  accounts: query('accounts', apiClient.accounts, { events: { '*': 'again' } }),
  accountRemovalImpact: queryOf('account-removal-impact', apiClient.accountRemovalImpact),
  integrationPreference: query('integration-preference', apiClient.integrationPreference, {
    events: { 'integration.*': 'again' },
  }),
  metaApps: query('meta-apps', apiClient.metaApps, { events: { 'integration.*': 'again' } }),
  metaConfigurations: query('meta-configurations', apiClient.metaConfigurations, {
    events: { 'integration.*': 'again' },
  }),

  contacts: queryOf(
    'contacts',
    (accountId: string) => apiClient.contacts(accountId === 'all' ? undefined : accountId),
    {
      events: { 'contact.*': 'again', 'crm.*': 'again', 'history.*': 'again' },
      groups: ['customerWork'],
    },
  ),
  crmContacts: query('crm-contacts', apiClient.crmContacts, {
    events: { 'contact.*': 'again', 'crm.*': 'again' },
    groups: ['customerWork'],
  }),
  /** Of one account, also those that were archived or removed from the list. */
  conversations: queryOf('conversations', (accountId: string) => apiClient.conversations(accountId, 'all'), {
    events: {
      'conversation.*': 'again',
      'message.*': 'again',
      'translation.*': 'again',
      'contact.*': 'again',
      'crm.*': 'again',
      'history.*': 'again',
    },
    groups: ['customerWork'],
  }),
  messages: queryOf('messages', apiClient.messages, {
    events: { 'message.*': 'again', 'translation.*': 'again', 'history.*': 'again' },
  }),
  mediaRetention: query('media-retention', apiClient.mediaRetention),
  historyTasks: query('history-tasks', apiClient.historyTasks, { events: { 'history.*': 'again' } }),

  /** Costs included: what customers may see of them stands in documents. */
  products: query('products', apiClient.products, { groups: ['products'] }),

  aiProviders: query('ai-providers', apiClient.aiProviders, { groups: ['models'] }),
  defaultAiProvider: query('ai-default-provider', apiClient.defaultAiProvider, { groups: ['models'] }),
  aiEndpointAccess: query('ai-endpoint-access', apiClient.aiEndpointAccess),
  preference: query('translation-preference', apiClient.translationPreference, {
    events: { 'translation.preference.changed': 'again' },
    groups: ['models'],
  }),
  messageTranslations: ownQuery('message-translation'),
  draftTranslations: ownQuery('draft-translation'),
};

type Family = FamilyOf<(typeof queries)[keyof typeof queries]>;
type FamilyOf<Entry> = Entry extends { queryKey: readonly [infer Name, ...unknown[]] }
  ? Name
  : Entry extends (of: never) => infer Options
    ? FamilyOf<Options>
    : never;

declare module '@tanstack/react-query' {
  interface Register {
    queryKey: readonly [Family, ...unknown[]];
  }
}
