/**
 * The names under which the page keeps what it read. The first word names a family: marking a family stale reads
 * again whatever of it is on the screen.
 */
export const queryKeys = {
  health: ['health'],
  capabilities: ['capabilities'],
  runtime: ['workbench-runtime'],
  network: ['network-settings'],
  loginNetworkCheck: ['login-network-check'],
  operationSafety: ['operation-safety'],
  applicationUpdate: ['application-update'],
  workbenchSettings: ['workbench', 'settings'],
  accounts: ['accounts'],
  accountRemovalImpact: (accountId: string) => ['account-removal-impact', accountId],
  contacts: (accountId?: string) => ['contacts', accountId ?? 'all'],
  conversations: (accountId?: string) => ['conversations', accountId ?? 'all'],
  messages: (conversationId?: string) => ['messages', conversationId ?? 'none'],
  intelligence: (conversationId?: string) => ['intelligence', conversationId ?? 'none'],
  preference: ['translation-preference'],
  messageTranslations: ['message-translation'],
  draftTranslations: ['draft-translation'],
  aiProviders: ['ai-providers'],
  defaultAiProvider: ['ai-default-provider'],
  aiEndpointAccess: ['ai-endpoint-access'],
  integrationPreference: ['integration-preference'],
  mediaRetention: ['media-retention'],
  metaApps: ['meta-apps'],
  metaConfigurations: ['meta-configurations'],
  crmContacts: ['crm-contacts'],
  historyTasks: ['history-tasks'],
  dataSafety: ['data-safety'],
} as const;
