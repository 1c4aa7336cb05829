import { channelAccounts } from './accounts/channel-accounts.ts';
import { integrationPreference } from './accounts/integration-preference.ts';
import { metaApps } from './accounts/meta-apps.ts';
import { metaCredentials } from './accounts/meta-credentials.ts';
import { metaWebhookEvents } from './accounts/meta-webhook-events.ts';
import { providerSessionValues } from './accounts/provider-session-values.ts';
import { routingRules } from './accounts/routing-rules.ts';
import { aiProfiles } from './ai-models/ai-profiles.ts';
import { audit } from './audit-log.ts';
import { autoChatDrafts } from './auto-chat/auto-chat-drafts.ts';
import { bindStores } from './bind-stores.ts';
import { contactAvatars } from './contacts/contact-avatars.ts';
import { contacts } from './contacts/contacts.ts';
import { crmContacts } from './contacts/crm-contacts.ts';
import { hiddenAddresses } from './contacts/hidden-addresses.ts';
import { conversationLists } from './conversations/conversation-lists.ts';
import { conversationWorkflow } from './conversations/conversation-workflow.ts';
import { conversations } from './conversations/conversations.ts';
import type { Database } from './engine/database.ts';
import { conversationAnalyses } from './intelligence/conversation-analyses.ts';
import { conversationFollowups } from './intelligence/conversation-followups.ts';
import { traitFeedback } from './intelligence/trait-feedback.ts';
import { mediaRetention } from './messages/media-retention.ts';
import { messageMedia } from './messages/message-media.ts';
import { messageStatus } from './messages/message-status.ts';
import { messages } from './messages/messages.ts';
import { outgoingMessages } from './messages/outgoing-messages.ts';
import { unsettledSends } from './messages/unsettled-sends.ts';
import { settingsDocuments } from './settings/settings-document.ts';
import { translationPreference } from './translation/translation-preference.ts';
import { translations } from './translation/translations.ts';

/** Nothing new comes here: a feature binds its own store, and gives it to its own service. */
const stores = [
  { audit },
  channelAccounts,
  integrationPreference,
  settingsDocuments,
  metaApps,
  metaCredentials,
  metaWebhookEvents,
  providerSessionValues,
  aiProfiles,
  routingRules,
  crmContacts,
  contacts,
  hiddenAddresses,
  contactAvatars,
  conversations,
  conversationLists,
  conversationWorkflow,
  messages,
  outgoingMessages,
  messageStatus,
  unsettledSends,
  messageMedia,
  mediaRetention,
  translations,
  translationPreference,
  conversationAnalyses,
  conversationFollowups,
  traitFeedback,
  autoChatDrafts,
] as const;

class SharedStores {
  readonly database: Database;

  constructor(database: Database) {
    this.database = database;
    Object.assign(this, bindStores(database, ...stores));
  }
}

/**
 * The stores that many services share, for those who call from outside: `repository.getAccount(owner, id)`. Inside a
 * transaction call the store's own function with the transaction: `channelAccounts.getAccount(transaction, owner, id)`.
 */
export type Repository = SharedStores & ReturnType<typeof bindStores<[...typeof stores]>>;
export const Repository = SharedStores as new (database: Database) => Repository;
