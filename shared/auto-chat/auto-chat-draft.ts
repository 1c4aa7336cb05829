export const autoChatDraftStatuses = [
  'pending',
  'sending',
  'sent',
  'failed',
  'skipped',
  'dismissed',
] as const;
export type AutoChatDraftStatus = (typeof autoChatDraftStatuses)[number];

export interface AutoChatDraft {
  id: string;
  ownerUserId: string;
  accountId: string;
  conversationId: string;
  contactName: string;
  contactPhone: string;
  /** The customer's message, and its text. */
  inboundMessageId: string;
  inboundBody: string;
  /** The reply; empty for a skipped message. */
  body: string;
  /** Whether a person changed the reply. */
  edited: boolean;
  status: AutoChatDraftStatus;
  mode: 'off' | 'draft' | 'auto';
  confidence: number;
  reason: string;
  engine: 'rules' | 'ai' | 'cli';
  model: string | null;
  profileId: string | null;
  /** The reply as it was sent. */
  messageId: string | null;
  error: string | null;
  /** The entries of the training library that the reply drew on. */
  libraryEntryIds: string[];
  createdAt: string;
  sentAt: string | null;
  updatedAt: string;
}
