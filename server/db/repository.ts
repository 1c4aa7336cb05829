import { channelAccounts } from './accounts/channel-accounts.ts';
import { integrationPreference } from './accounts/integration-preference.ts';
import { metaApps } from './accounts/meta-apps.ts';
import { metaCredentials } from './accounts/meta-credentials.ts';
import { metaWebhookEvents } from './accounts/meta-webhook-events.ts';
import { providerSessionValues } from './accounts/provider-session-values.ts';
import { routingRules } from './accounts/routing-rules.ts';
import { aiProfiles } from './ai-models/ai-profiles.ts';
import { audit } from './audit-log.ts';
import { autoChatCandidates } from './auto-chat/auto-chat-candidates.ts';
import { autoChatDrafts } from './auto-chat/auto-chat-drafts.ts';
import { autoChatSettings } from './auto-chat/auto-chat-settings.ts';
import { automationDeliveries } from './automation/automation-deliveries.ts';
import { automationRuns } from './automation/automation-runs.ts';
import { automationSettings } from './automation/automation-settings.ts';
import { followupSync } from './automation/followup-sync.ts';
import { contactAvatars } from './contacts/contact-avatars.ts';
import { contacts } from './contacts/contacts.ts';
import { crmContacts } from './contacts/crm-contacts.ts';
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
import { knowledgeSubscriptions } from './training/knowledge-subscriptions.ts';
import { trainingLibrary } from './training/training-library.ts';
import { trainingProfiles } from './training/training-profiles.ts';
import { translationPreference } from './translation/translation-preference.ts';
import { translations } from './translation/translations.ts';

/**
 * The operations of every store. A store's file exports one object of plain functions whose first argument is the
 * handle or a transaction; the object is named here, and nothing more is needed.
 */
const operations = {
  audit,
  ...channelAccounts,
  ...integrationPreference,
  ...settingsDocuments,
  ...metaApps,
  ...metaCredentials,
  ...metaWebhookEvents,
  ...providerSessionValues,
  ...aiProfiles,
  ...routingRules,
  ...crmContacts,
  ...contacts,
  ...contactAvatars,
  ...conversations,
  ...conversationLists,
  ...conversationWorkflow,
  ...messages,
  ...outgoingMessages,
  ...messageStatus,
  ...unsettledSends,
  ...messageMedia,
  ...mediaRetention,
  ...translations,
  ...translationPreference,
  ...conversationAnalyses,
  ...conversationFollowups,
  ...traitFeedback,
  ...trainingProfiles,
  ...trainingLibrary,
  ...knowledgeSubscriptions,
  ...autoChatSettings,
  ...autoChatCandidates,
  ...autoChatDrafts,
  ...automationSettings,
  ...automationRuns,
  ...followupSync,
  ...automationDeliveries,
};

type Operation = (handle: Database, ...args: never[]) => unknown;

type Bound<Operations> = {
  [Name in keyof Operations]: Operations[Name] extends (
    handle: Database,
    ...args: infer Arguments
  ) => infer Result
    ? (...args: Arguments) => Result
    : never;
};

class BoundOperations {
  readonly database: Database;

  constructor(database: Database) {
    this.database = database;
    for (const [name, operation] of Object.entries<Operation>(operations))
      Object.assign(this, { [name]: operation.bind(null, database) });
  }
}

/**
 * All stores on one handle, for those who call from outside: `repository.getAccount(id)`. Inside a transaction call
 * the store's own function with the transaction: `channelAccounts.getAccount(transaction, id)`.
 */
export type Repository = BoundOperations & Bound<typeof operations>;
export const Repository = BoundOperations as new (database: Database) => Repository;
