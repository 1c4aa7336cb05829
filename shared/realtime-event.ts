import type { IntegrationPreference } from './accounts/channel-access.ts';
import type { AutoChatDraft } from './auto-chat/auto-chat-draft.ts';
import type { HistorySyncSummary } from './history/history-records.ts';
import type { AnalysisResult } from './intelligence/conversation-analysis.ts';
import type {
  Account,
  Contact,
  Conversation,
  CrmContact,
  Message,
  Provider,
  Translation,
  TranslationPreference,
} from './types.ts';

/** The name under which every event reaches the page's socket and the listeners inside the server. */
export const realtimeEventName = 'plugin:event';
/** What a page gets at each connection: `ToldEvent`s, the oldest first. */
export const recentEventsName = 'plugin:recent';

/**
 * Every event, with what it carries: the record as it is stored now, wherever there is one. Publishers are checked
 * against this, and so is what the page makes of it.
 */
export interface RealtimeEventData {
  'account.connection.changed': Account;
  'account.deleted': { id: string };
  'account.qr.updated': Account;
  'auto.chat.draft.created': AutoChatDraft;
  'auto.chat.draft.dismissed': AutoChatDraft;
  'auto.chat.draft.failed': AutoChatDraft;
  'auto.chat.draft.sent': AutoChatDraft;
  /** After every change by the user, also of number and company. */
  'contact.alias.updated': Contact;
  /** Without a contact the picture is the account's own. */
  'contact.avatar.updated': { accountId: string; contact: Contact | null };
  'contact.sync.progress': { status: 'syncing' | 'completed' | 'failed'; count: number; note?: string };
  /** An imported chat brings many at once; and two contacts may have turned out to be one. */
  'contact.upserted': Contact | { imported: true };
  'conversation.analysis.completed': AnalysisResult;
  /** How many conversations got earlier messages. */
  'conversation.history.updated': { conversations: number };
  'conversation.list.updated': Conversation | { id: string; removed: true };
  'conversation.upserted': Conversation;
  'conversation.workflow.updated': { conversationId: string };
  'crm.contact.created': CrmContact;
  'history.sync.changed': HistorySyncSummary | null;
  'integration.preference.changed': IntegrationPreference;
  'message.accepted': Message;
  /** After "received" or "accepted", for what is no history. */
  'message.live': Message;
  'message.media.updated': Message;
  'message.received': Message;
  'message.revoked': Message;
  'message.status.changed': Message & { providerOccurredAt?: string | null };
  /** Costs, rates, fees, margins or usual terms: any price may be another now. */
  'pricing.changed': Record<string, never>;
  'provider.event.failed': { provider: Provider; event: string; error: string };
  /** Without a conversation the settings have changed. */
  'reception.changed': { conversationId?: string };
  'sending.queued': { conversationId: string; message: string; waitMs: number; queued: number };
  'translation.completed': Translation;
  'translation.failed': Translation;
  'translation.preference.changed': TranslationPreference;
  'translation.started': Translation;
}

export type RealtimeEventType = keyof RealtimeEventData;

interface EventOf<Type extends RealtimeEventType> {
  eventId: string;
  eventType: Type;
  /** Without an account the event stays inside the server. */
  accountId: string | null;
  occurredAt: string;
  data: RealtimeEventData[Type];
}

/** Tells the pages of an account's owner, and the services that listen, that something changed. */
export type RealtimeEvent = { [Type in RealtimeEventType]: EventOf<Type> }[RealtimeEventType];

/** One that was told already, maybe while the page was not listening. */
export interface ToldEvent {
  id: string;
  agoMs: number;
  /** Null where only the id is known any more, or where the server had just started. */
  event: RealtimeEvent | null;
}

export type PublishEvent = <Type extends RealtimeEventType>(
  eventType: Type,
  accountId: string,
  data: RealtimeEventData[Type],
) => void;

/** For what belongs to no account: without an owner no page would hear of it. */
export type PublishToOwner = <Type extends RealtimeEventType>(
  owner: string,
  eventType: Type,
  data: RealtimeEventData[Type],
) => void;
