import type { AccountStatus, Provider } from '../types.ts';

// How far the earlier chats of an account have come: from its phone, and from files that a phone exported.

/** One request to the phone; it may never answer. */
export interface HistoryPhoneRequest {
  id: string;
  /** The whole account, or the earlier messages of one conversation. */
  kind: 'initial' | 'earlier';
  conversationId?: string;
  startedAt: string;
  status: 'submitting' | 'waiting' | 'accepted' | 'received' | 'no-response' | 'failed' | 'cancelled';
  message?: string;
  /** The channel's id of the request, which the history that answers it carries too. */
  transportId?: string;
  /** Those under which the same was asked before, in other words. */
  earlierTransportIds?: string[];
  /** What the phone answered to a request for the whole account. */
  responseCode?: number;
  receivedAt?: string;
}

export type HistoryPhase =
  'requesting' | 'waiting' | 'receiving' | 'processing' | 'partial' | 'completed' | 'failed' | 'cancelled';

/** The current run of an account. The counts that are absent were not kept by the version that began it. */
export interface HistorySyncSummary {
  runId: string;
  status: 'syncing' | 'paused' | 'completed' | 'cancelled';
  phase: HistoryPhase;
  startedAt: string;
  lastEventAt: string;
  completedAt: string | null;
  receivedMessages?: number;
  conversations: number;
  messages: number;
  newMessages?: number;
  totalMessages?: number;
  firstMessageAt?: string | null;
  lastMessageAt?: string | null;
  missing?: string[];
  error?: string;
  interruptedAt?: string;
  cancelled?: boolean;
  /** After a cancellation only what answers a known request is stored. */
  requireRequestCorrelation?: boolean;
  phoneRequest?: HistoryPhoneRequest;
  phoneRequests?: HistoryPhoneRequest[];
}

/** The longest exported chat that can be brought over, in bytes of UTF-8. */
export const phoneHistoryMaxBytes = 20 * 1024 * 1024;

export type DateOrder = 'dmy' | 'mdy';
export type DuplicatePolicy = 'skip' | 'keep';

/** What an exported chat holds, and what the user has decided about it so far. */
export interface HistoryImportPreview {
  previewId: string;
  accountId: string;
  accountName: string;
  sourceName: string;
  timeZone: string;
  messageCount: number;
  skippedLines: number;
  systemLines: number;
  unrecognizedLines: number;
  participants: string[];
  firstMessageAt: string | null;
  lastMessageAt: string | null;
  sample: { sender: string; occurredAt: string; body: string }[];
  targets: { id: string; name: string }[];
  attachmentCount: number;
  missingAttachments: string[];
  selfName: string | null;
  identityConfirmed: boolean;
  customerNames: string[];
  conversationCount: number;
  mappingConfirmed?: boolean;
  targetConversationId?: string | null;
  duplicateCandidates: number;
  duplicatePolicy?: DuplicatePolicy;
}

/** One import of an exported chat. */
export interface HistoryImportBatch {
  batchId: string;
  accountId: string;
  status: 'processing' | 'completed' | 'partial' | 'cancelled' | 'failed';
  sourceName: string;
  timeZone: string;
  firstMessageAt: string | null;
  lastMessageAt: string | null;
  /** An import never claims to hold the whole history. */
  complete: false;
  missingAttachments: string[];
  parsed: number;
  imported: number;
  duplicates: number;
  failed?: number;
  unrecognizedLines: number;
  systemLines: number;
  newConversations: number;
  newContacts: number;
  conversations: { id: string; contactId: string; name: string }[];
  failureReason?: string;
}

export interface HistoryTasks {
  /** The ids of all accounts; it changes with them. */
  scope: string;
  accounts: {
    id: string;
    name: string;
    provider: Provider;
    status: AccountStatus;
    sync: HistorySyncSummary | null;
  }[];
  imports: HistoryImportBatch[];
}
