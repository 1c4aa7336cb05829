import type { ConvertedType } from '../../shared/documents/document-types.ts';
import type { HistorySyncSummary } from '../../shared/history/history-records.ts';
import type { Conversation, Message } from '../../shared/types.ts';
import { apiClient } from './api-client.ts';
import { ownQuery, pagesOf, query, queryOf } from './query-families.ts';
import { readCustomer } from './read-customer.ts';
import { readMessages } from './read-messages.ts';
import { withContact, withMessage, withoutRecord, withRecord, withTranslation } from './told-records.ts';

// These rest on the entries below.
export { familiesIn } from './family-rules.ts';

/** Each message and contact has an event of its own; what else came with them is read once the phone has ended. */
function onceHistoryIsThere<Data>(
  known: Data,
  { data }: { data: HistorySyncSummary | null },
): Data | undefined {
  return data?.status === 'syncing' ? known : undefined;
}

/** That a message reached the customer's phone, or was read there, tells nothing more of the work. */
function unlessSeen<Data>(known: Data, { data }: { data: { status: string } }): Data | undefined {
  return data.status === 'delivered' || data.status === 'read' ? known : undefined;
}

/** That a chat was looked at changes no customer. One that left the list does. */
function unlessLookedAt<Data>(
  known: Data,
  { data }: { data: Conversation | { removed: true } },
): Data | undefined {
  return 'removed' in data || data.hiddenAt || data.archivedAt ? undefined : known;
}

/** Figures of customers and what is to do for them: only the server works them out. */
const customerWork = {
  events: {
    'message.*': 'again',
    'message.status.changed': unlessSeen,
    'conversation.*': 'again',
    'conversation.list.updated': unlessLookedAt,
    // It follows an event that has told the same.
    'conversation.upserted': <Data>(known: Data) => known,
    'contact.*': 'again',
    'crm.*': 'again',
  },
  groups: ['customerWork', 'documents'],
  gatherMs: 60,
} as const;

/** What a model makes of a chat is still to do, and changes no figure of a period. */
const whatHappened = {
  ...customerWork,
  events: {
    ...customerWork.events,
    'conversation.analysis.completed': <Data>(known: Data) => known,
  },
} as const;

/** Any window may change what prices rest on, and so does a new day's exchange rate. */
const priced = { events: { 'pricing.changed': 'again' } } as const;

/** The message that carries a document has its id, and tells what becomes of it. */
function unlessItsMessage<Known extends { id: string } | { id: string }[]>(
  known: Known,
  { data }: { data: Message },
) {
  return [known].flat().some(({ id }) => id === data.clientMessageId) ? undefined : known;
}
const documentRules = {
  events: { 'message.accepted': unlessItsMessage, 'message.status.changed': unlessItsMessage },
  groups: ['documents'],
} as const;

/** Which model translates, and whether by itself. */
const modelRules = { events: { 'translation.preference.changed': 'again' }, groups: ['models'] } as const;

/** A customer as one owner knows them. */
export interface CustomerScope {
  scopeKey: string;
  customerId: string;
}

interface ConversationPlace {
  accountId: string;
  conversationId: string;
}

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
  sendQueue: query('send-queue', apiClient.operationStatus, {
    events: {
      'account.*': 'again',
      'message.accepted': 'again',
      'message.status.changed': 'again',
      'sending.*': 'again',
    },
  }),
  applicationUpdate: query('application-update', apiClient.updateStatus),
  workbenchSettings: query('workbench-settings', apiClient.workbenchSettings, {
    ...priced,
    groups: ['pricing'],
  }),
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

  /** Of one account, or of all. */
  contacts: queryOf(
    'contacts',
    (accountId: string) => apiClient.contacts(accountId === 'all' ? undefined : accountId),
    {
      isOfAccount: true,
      events: {
        'contact.*': 'again',
        'contact.upserted': (contacts, { data }) =>
          'imported' in data ? undefined : withRecord(contacts, data),
        'contact.alias.updated': (contacts, { data }) => withRecord(contacts, data),
        'contact.avatar.updated': (contacts, { data }) =>
          data.contact ? withRecord(contacts, data.contact) : contacts,
        'crm.*': 'again',
        'history.*': onceHistoryIsThere,
      },
      groups: ['customerWork'],
    },
  ),
  crmContacts: query('crm-contacts', apiClient.crmContacts, {
    events: {
      'contact.*': 'again',
      'crm.contact.created': (contacts, { data }) => withRecord(contacts, data),
    },
    groups: ['customerWork'],
  }),
  crmCustomers: queryOf('crm-customers', apiClient.crmCustomers, customerWork),
  crmCustomer: queryOf('crm-customer', readCustomer, customerWork),
  customerTimeline: pagesOf('crm-customer-timeline', apiClient.crmTimeline, {
    events: {
      'message.*': 'again',
      'conversation.history.updated': 'again',
      'conversation.workflow.updated': 'again',
    },
    groups: ['customerWork', 'documents'],
    gatherMs: 60,
  }),
  customerSales: pagesOf(
    'customer-sales',
    ({ customerId }: CustomerScope, cursor) => apiClient.customerSales(customerId, cursor),
    { groups: ['customerWork', 'sales'] },
  ),
  /** By conversation. */
  customerRequirements: pagesOf(
    'customer-requirements',
    ({ customerId }: CustomerScope, cursor) => apiClient.customerRequirements(customerId, cursor),
    { groups: ['customerWork'] },
  ),
  /** Of one conversation: those that a requirement may be taken from. */
  requirementMessages: pagesOf(
    'requirement-messages',
    ({ customerId, accountId, conversationId }: CustomerScope & ConversationPlace, cursor) =>
      apiClient.customerRequirementMessages(customerId, { accountId, conversationId }, cursor),
  ),
  overviewActivity: queryOf('overview-activity', apiClient.overviewActivity, whatHappened),
  overviewCurrent: queryOf('overview-current', apiClient.overviewCurrent, customerWork),
  /** The first rows of a tab. */
  overviewWork: queryOf('overview-work', apiClient.overviewWork, { ...customerWork, gatherMs: 200 }),
  /** Of one account, or of all. */
  overviewStages: queryOf(
    'overview-stages',
    (accountId: string) => apiClient.overviewStages(accountId === 'all' ? undefined : accountId),
    customerWork,
  ),
  /** Who stands behind a figure when it is opened. */
  customersBehind: queryOf('customers-behind', apiClient.customersBehind),
  /** Without what was put away. It follows all that the user does, and comes after it. */
  todayBoard: queryOf('today-coach', apiClient.todayBoard, {
    events: { 'message.*': 'again', 'message.status.changed': unlessSeen },
    groups: ['customerWork', 'products', 'documents'],
    gatherMs: 200,
  }),
  overviewTrend: queryOf(
    'overview-trend',
    (accountId: string) => apiClient.overviewTrend(accountId === 'all' ? undefined : accountId),
    whatHappened,
  ),
  /** Of one account, or of all; also those that were archived or removed from the list. */
  conversations: queryOf(
    'conversations',
    (accountId: string) => apiClient.conversations(accountId === 'all' ? undefined : accountId, 'all'),
    {
      isOfAccount: true,
      events: {
        'conversation.upserted': (conversations, { data }) => withRecord(conversations, data),
        'conversation.list.updated': (conversations, { data }) =>
          'removed' in data ? withoutRecord(conversations, data.id) : withRecord(conversations, data),
        'conversation.history.updated': 'again',
        'conversation.workflow.updated': 'again',
        'contact.upserted': (conversations, { data }) =>
          'imported' in data ? undefined : withContact(conversations, data),
        'contact.alias.updated': (conversations, { data }) => withContact(conversations, data),
        'contact.avatar.updated': (conversations, { data }) =>
          data.contact ? withContact(conversations, data.contact) : conversations,
        'history.*': onceHistoryIsThere,
      },
      groups: ['customerWork'],
    },
  ),
  /** All of them, where one is chosen. */
  conversationChoices: query('conversation-choices', apiClient.conversationChoices, {
    events: {
      'conversation.upserted': (choices, { data }) => withRecord(choices, data),
      'conversation.list.updated': (choices, { data }) =>
        'removed' in data ? withoutRecord(choices, data.id) : withRecord(choices, data),
      'conversation.history.updated': 'again',
      'contact.upserted': (choices, { data }) =>
        'imported' in data ? undefined : withContact(choices, data),
      'contact.alias.updated': (choices, { data }) => withContact(choices, data),
      'history.*': onceHistoryIsThere,
    },
    groups: ['customerWork'],
  }),
  /** Of one conversation, the oldest first. */
  messages: queryOf('messages', readMessages, {
    events: {
      'message.*': (messages, { data }, conversationId) =>
        data.conversationId === conversationId ? withMessage(messages, data) : messages,
      'translation.*': (messages, { data }) =>
        'messageId' in data ? withTranslation(messages, data) : messages,
      'contact.upserted': (messages, { data }) => ('imported' in data ? undefined : messages),
      'history.*': onceHistoryIsThere,
    },
    groups: ['documents'],
  }),
  /** What one conversation's messages say of the customer, and its next step. */
  intelligence: queryOf('intelligence', apiClient.conversationIntelligence, {
    events: {
      'message.*': (known, { data }, conversationId) =>
        data.conversationId === conversationId ? undefined : known,
      'message.status.changed': (known) => known,
      // Reading it may have brought the analysis about.
      'conversation.analysis.completed': (known, { data: { analysis } }, conversationId) =>
        analysis.conversationId !== conversationId || analysis.generatedAt === known.analysis?.generatedAt
          ? known
          : undefined,
      'conversation.workflow.updated': (known, { data }, conversationId) =>
        data.conversationId === conversationId ? undefined : known,
      'history.*': onceHistoryIsThere,
    },
    groups: ['customerWork'],
  }),
  /** What is known and promised, beside the open chat. */
  clientPanel: queryOf('client-panel', apiClient.clientPanel, {
    events: {
      // With their number somebody becomes a customer.
      'contact.*': (known, { data }) =>
        known.customerId || ('id' in data && data.id !== known.contactId) ? known : undefined,
      'conversation.workflow.updated': (known, { data }, conversationId) =>
        data.conversationId === conversationId ? undefined : known,
    },
    groups: ['customerWork', 'documents'],
  }),
  conversationRequirements: queryOf('conversation-requirements', apiClient.conversationRequirements, {
    groups: ['customerWork'],
  }),
  clientCatalogue: queryOf('client-catalogue', apiClient.clientCatalogue, { groups: ['products'] }),
  mediaRetention: query('media-retention', apiClient.mediaRetention),
  historyTasks: query('history-tasks', apiClient.historyTasks, { events: { 'history.*': 'again' } }),

  /** Costs included: what customers may see of them stands in documents. */
  products: query('products', apiClient.products, { groups: ['products'] }),
  /** What was found in price lists and on web pages, and is no product yet. */
  productDrafts: query('product-drafts', apiClient.productDrafts, { groups: ['products'] }),
  productIntakeProviders: query('product-intake-providers', apiClient.productIntakeProviders, {
    groups: ['models'],
  }),

  knowledge: query('knowledge', apiClient.knowledge, { groups: ['knowledge'] }),
  knowledgeEntry: queryOf('knowledge-entry', apiClient.knowledgeEntry, { groups: ['knowledge'] }),
  /** The draft that a captured sentence was taken from. */
  knowledgeSource: queryOf('knowledge-source', apiClient.knowledgeCapture, { groups: ['knowledge'] }),

  /** The tiers that a product is sold at. */
  quantityPricing: queryOf('quantity-pricing', apiClient.quantityPricing, {
    ...priced,
    groups: ['products', 'pricing'],
  }),
  /** What a line was priced at, for the request that its key names. */
  landedQuotes: ownQuery('landed-quote', { ...priced, groups: ['products', 'pricing'] }),
  feeTemplates: query('shipment-fee-templates', apiClient.feeTemplates, { groups: ['pricing'] }),
  freightSettings: query('freight-settings', apiClient.freightSettings, { groups: ['pricing'] }),
  laneRates: query('lane-rates', apiClient.laneRates, { ...priced, groups: ['pricing'] }),
  dataSources: query('data-sources', apiClient.dataSources, { groups: ['pricing'] }),

  /** Of one conversation, or of all. */
  quotationDrafts: queryOf(
    'quotation-drafts',
    (conversationId: string) =>
      apiClient.quotationDrafts(conversationId === 'all' ? undefined : conversationId),
    { groups: ['quotationDrafts'] },
  ),
  quotationDraft: queryOf('quotation-draft', apiClient.quotationDraft, { groups: ['quotationDrafts'] }),
  /** A document taken back to be priced again. */
  quotationReopen: queryOf('quotation-reopen', apiClient.reopenQuotation),

  /** Those that a filter lets through, the newest first. */
  documents: queryOf('documents', apiClient.listedDocuments, documentRules),
  /** What the notice of expiring quotations says. */
  dueQuotations: query('due-quotations', apiClient.dueQuotations, { groups: ['documents', 'customerWork'] }),
  document: queryOf('document', apiClient.getDocument, documentRules),
  deletedDocument: queryOf('deleted-document', apiClient.deletedDocument),
  /** All revisions of the same document. */
  documentVersions: queryOf('document-versions', apiClient.documentVersions, documentRules),
  /** What is no longer true in one that may be sent. */
  outdatedFacts: queryOf('outdated-facts', apiClient.outdatedFacts, {
    ...priced,
    groups: ['documents', 'products', 'pricing'],
  }),
  /** A document as one of another type would say it. */
  documentConversion: queryOf('document-conversion', ({ id, type }: { id: string; type: ConvertedType }) =>
    apiClient.documentConversion(id, type),
  ),
  /** Whom a new document for a conversation names as the buyer. */
  documentBuyer: queryOf('document-buyer', apiClient.documentBuyer, {
    events: { 'contact.*': 'again' },
    groups: ['customerWork', 'documents'],
  }),
  documentDefaults: query('document-defaults', apiClient.documentDefaults, {
    ...priced,
    groups: ['documents'],
  }),
  /** What a line may be made of: without costs. */
  documentProducts: query('document-products', apiClient.documentProducts, {
    ...priced,
    groups: ['products'],
  }),

  /** What records lack for a correct quotation, as far as backups are known. */
  dataHealth: queryOf('data-health', apiClient.dataHealth, {
    groups: ['products', 'pricing', 'documents', 'customerWork'],
    gatherMs: 60,
  }),

  aiProviders: query('ai-providers', apiClient.aiProviders, modelRules),
  defaultAiProvider: query('ai-default-provider', apiClient.defaultAiProvider, modelRules),
  aiEndpointAccess: query('ai-endpoint-access', apiClient.aiEndpointAccess),
  preference: query('translation-preference', apiClient.translationPreference, modelRules),
  /** Of one conversation. Any message in it may make a draft old; what becomes of a message doesn't. */
  aiDraft: queryOf('ai-draft', apiClient.aiDraft, {
    events: {
      'message.*': (draft, { data }, conversationId) =>
        data.conversationId === conversationId ? undefined : draft,
      'message.status.changed': (draft) => draft,
    },
  }),
  aiDraftStats: query('ai-draft-stats', apiClient.aiDraftStats),
  /** Who waits for an answer changes with every message. */
  reception: query('reception', apiClient.reception, {
    events: { 'reception.changed': 'again', 'message.received': 'again', 'message.accepted': 'again' },
    groups: ['reception', 'models'],
    gatherMs: 60,
  }),
  /** Of one conversation. The event names none when the settings have changed. */
  chatReception: queryOf('chat-reception', apiClient.chatReception, {
    events: {
      'reception.changed': (known, { data }, conversationId) =>
        (data.conversationId ?? conversationId) === conversationId ? undefined : known,
    },
    groups: ['reception'],
  }),
  messageTranslations: ownQuery('message-translation'),
  draftTranslations: ownQuery('draft-translation'),
  messageExplanations: ownQuery('message-explanation'),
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
