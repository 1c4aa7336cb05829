import type { CommercialSelection } from './business-records.ts';
import type { ReceptionSettings } from './settings-schema.ts';

/** Those of a reply that may still go out, and those in which nothing more happens. */
export const activeJobStates = [
  'waiting',
  'retrying',
  'generating',
  'review',
  'queued',
  'dispatching',
] as const;
/** `uncertain` may have reached the customer, and is never sent again. */
export type ReceptionJobState =
  (typeof activeJobStates)[number] | 'sent' | 'handoff' | 'cancelled' | 'uncertain' | 'failed';

/** Whether the reply may still go out. */
export const isUnderWay = ({ status }: Pick<ReceptionJob, 'status'>): boolean =>
  activeJobStates.some((active) => active === status);

/** Whether customers who write to this account are answered. */
export const isServed = ({ enabled, accountIds }: ReceptionSettings, accountId: string): boolean =>
  enabled && accountIds.includes(accountId);

/** One answer to what a customer has written in one go. */
export interface ReceptionJob extends Found<JobFindings> {
  /** "live-" and the id of the message that it began with. */
  id: string;
  owner: string;
  accountId: string;
  conversationId: string;
  /** The messages that it answers. */
  messageIds: string[];
  status: ReceptionJobState;
  createdAt: string;
  updatedAt: string;
  /** When it may begin, in ms. */
  dueAt: number;
  settingsRevision: string;
  conversationRevision: string;
  /** Why it stands where it stands, for the user. */
  reason: string;
}

type Found<Findings> = { [Name in keyof Findings]?: Findings[Name] | undefined };

/** What comes to be known of a job on its way. */
interface JobFindings {
  /** Since when the customer has been writing, or the account been away. */
  waitingSince: string;
  /** How many runs it has had. */
  attempt: number;
  /** All that the reply rests on, as one digest. */
  contextHash: string;
  /** What was known of the conversation before this job wrote anything about it. */
  baseSummary: string;
  /** The translations of that time. A later one makes no reply outdated. */
  translated: string;
  reply: string;
  summary: string;
  sources: string[];
  commercial: CommercialSelection[];
  authorizationIds: string[];
  handoffAfterSend: boolean;
  needsHuman: boolean;
  handoffReason: string;
  selectedProductId: string | null;
  providerId: string | null;
  model: string;
  /** The picture that goes with the reply. */
  media: { productId: string; imageId: string; fileName: string };
  /** A person has confirmed just what the digest covers. */
  reviewed: boolean;
  reviewedAt: string;
  reviewedReplyHash: string;
  /** The day whose limit it counts against. */
  budgetDay: string;
  /** How many of its messages were called off right before they left. They stay in the chat, as failed. */
  calledOff: number;
  /** The message that went out. */
  messageId: string;
  errorCode: string;
  lastError: string;
}

/** What reception knows of one conversation. */
export interface ReceptionConversationState {
  conversationId: string;
  accountId: string;
  /** Until a person resumes it. */
  paused: boolean;
  reason: string;
  /** Paused by a person who wrote to the customer. */
  takenOver?: boolean;
  revision: string;
  /** Nothing that came before is ever answered. */
  resumeAt: string;
  /** What the customer wants, and what comes next. */
  summary: string;
  needsHuman: boolean;
  /** Messages that still wait for an answer, and the settings under which they were collected. */
  pendingIds?: string[];
  pendingRevision?: string;
  selectedProductId?: string;
  /** Products in the order in which the customer last saw them. */
  catalogueProductIds?: string[];
}

export interface ShownReceptionState extends ReceptionConversationState {
  contactName: string;
  /** For a person's answer. Whoever was answered last doesn't, also while a person is in charge. */
  isWaiting: boolean;
}

/** Of all chats, or of one. */
export interface ReceptionOverview {
  settings: ReceptionSettings;
  states: ShownReceptionState[];
  /** The last changed first; all that still wait are among them. */
  jobs: (ReceptionJob & { contactName?: string | undefined })[];
  /** Why reception stands still until the next start; else empty. */
  error: string;
}
