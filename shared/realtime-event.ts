/** The name under which every event reaches the page's socket and the listeners inside the server. */
export const realtimeEventName = 'plugin:event';

export type RealtimeEventType =
  | 'account.connection.changed'
  | 'account.deleted'
  | 'account.qr.updated'
  | 'auto.chat.draft.created'
  | 'auto.chat.draft.dismissed'
  | 'auto.chat.draft.failed'
  | 'auto.chat.draft.sent'
  | 'contact.alias.updated'
  | 'contact.avatar.updated'
  | 'contact.sync.progress'
  | 'contact.upserted'
  | 'conversation.analysis.completed'
  | 'conversation.history.updated'
  | 'conversation.list.updated'
  | 'conversation.upserted'
  | 'conversation.workflow.updated'
  | 'crm.contact.created'
  | 'history.sync.changed'
  | 'integration.preference.changed'
  | 'message.accepted'
  | 'message.live'
  | 'message.media.updated'
  | 'message.received'
  | 'message.revoked'
  | 'message.status.changed'
  | 'provider.event.failed'
  | 'reception.changed'
  | 'sending.queued'
  | 'translation.completed'
  | 'translation.failed'
  | 'translation.preference.changed'
  | 'translation.started';

/** Tells the pages of an account's owner, and the services that listen, that something changed. */
export interface RealtimeEvent {
  eventId: string;
  eventType: RealtimeEventType;
  /** Without an account the event stays inside the server. */
  accountId: string | null;
  occurredAt: string;
  /** The changed record or a few facts about it. Pages read their data again instead of using it. */
  data: unknown;
}

export type PublishEvent = (eventType: RealtimeEventType, accountId: string | null, data: unknown) => void;
