import type { OperationSettings } from '../operations/operation-settings.ts';

/** What an owner sees of the send queue. */
export interface SendQueueStatus {
  settings: OperationSettings;
  warnings: string[];
  /** Messages that are on their way. */
  queued: number;
  /** Those whose turn has not come. Most have no row yet that their chat could show. */
  waiting: WaitingSend[];
  /** Messages that need a look: not sent, perhaps sent, or sent and not recorded yet. */
  failed: RetainedSend[];
}

export interface WaitingSend {
  /** The sender's key. */
  id: string;
  conversationId: string;
  /** What the chat shows: the text, or the file's name and its caption. */
  body: string;
  sentAt: string;
}

export interface RetainedSend {
  id: string;
  conversationId: string;
  accountId: string;
  accountName: string;
  customerName: string;
  createdAt: string;
  messageId: string | null;
  body: string;
  attachmentName: string | null;
  state: 'failed' | 'unknown' | 'sent';
  canResend: boolean;
  /** WhatsApp takes nothing of the account for this customer before. */
  lockedUntil: string | null;
  reason: string;
}
