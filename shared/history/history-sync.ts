import type { HistoryPhase, HistoryPhoneRequest, HistorySyncSummary } from './history-records.ts';

// A run is one transfer of earlier chats from an account's phone. The phone promises nothing: a run that falls silent is
// paused, and only a last batch that says so itself completes it.

export const HISTORY_SYNC_IDLE_MS = 120_000;
export const HISTORY_REQUEST_TIMEOUT_MS = 90_000;

/** The channel's kinds of history that can be complete: full, recent, and what was asked for. */
const COMPLETABLE_SYNC_TYPES = [2, 3, 6];

/** The run of an account as it is stored. */
export interface HistorySyncState {
  runId: string;
  status: HistorySyncSummary['status'];
  phase?: HistoryPhase;
  startedAt: string;
  lastEventAt: string;
  completedAt: string | null;
  conversationIds: string[];
  messageIds: string[];
  /** The channel's ids of messages that came in, stored or not. */
  receivedMessageIds?: string[];
  receivedBatches?: number;
  /** Messages that could not be stored yet. */
  pendingMessages?: number;
  /** Whether the channel itself called the run complete. */
  explicitCompletion?: boolean;
  /** In percent. */
  progress?: number;
  syncType?: number;
  error?: string;
  totalMessages?: number;
  newMessages?: number;
  firstMessageAt?: string | null;
  lastMessageAt?: string | null;
  missing?: string[];
  interruptedAt?: string;
  cancelled?: boolean;
  requireRequestCorrelation?: boolean;
  /** Answers to these are no longer wanted. */
  cancelledTransportIds?: string[];
  lastNotificationAt?: string;
  lastNotificationType?: number;
  phoneRequest?: HistoryPhoneRequest;
  phoneRequests?: HistoryPhoneRequest[];
}

export interface HistoryBatchEvent {
  type: 'history';
  runId: string;
  at: string;
  syncType?: number | undefined;
  progress?: number | undefined;
  conversations: readonly string[];
  messages: readonly string[];
  pendingMessages?: number | undefined;
}

export type HistorySyncEvent =
  | { type: 'start'; runId: string; at: string }
  | { type: 'idle'; at: string }
  | { type: 'error'; at: string; message: string }
  | { type: 'pending'; at: string; count: number }
  | HistoryBatchEvent;

/** Whether history with this id of the channel answers the request. */
export function isAnswerTo(
  { transportId, earlierTransportIds = [] }: HistoryPhoneRequest,
  answered: string | undefined,
): boolean {
  return answered !== undefined && [transportId, ...earlierTransportIds].includes(answered);
}

const paused = { status: 'paused', completedAt: null, explicitCompletion: false } as const;

/** What an event makes of the run. Only a start or a batch begins one. */
export function advanceHistorySync(
  state: HistorySyncState | null,
  event: HistorySyncEvent,
): HistorySyncState | null {
  if (event.type === 'start') return freshRun(event.runId, event.at);
  if (event.type === 'history') return withBatch(state ?? freshRun(event.runId, event.at), event);
  if (!state) return null;
  switch (event.type) {
    case 'idle': {
      const isSilent = Date.parse(event.at) - Date.parse(state.lastEventAt) >= HISTORY_SYNC_IDLE_MS;
      return state.status === 'syncing' && isSilent ? { ...state, ...paused } : state;
    }
    case 'error':
      return { ...state, ...paused, error: event.message };
    case 'pending': {
      const reopens = event.count > 0 && state.status === 'completed';
      return { ...state, ...(reopens && paused), pendingMessages: event.count };
    }
  }
}

function freshRun(runId: string, at: string): HistorySyncState {
  return {
    runId,
    status: 'syncing',
    startedAt: at,
    lastEventAt: at,
    completedAt: null,
    conversationIds: [],
    messageIds: [],
    receivedBatches: 0,
    pendingMessages: 0,
    explicitCompletion: false,
  };
}

function withBatch(state: HistorySyncState, event: HistoryBatchEvent): HistorySyncState {
  const { error: _, progress: lastProgress, ...run } = state;
  const syncType = event.syncType ?? state.syncType;
  const given = event.progress === undefined ? undefined : Math.min(100, Math.max(0, event.progress));
  const progress = given ?? (syncType === state.syncType ? lastProgress : undefined);
  const pendingMessages = event.pendingMessages ?? state.pendingMessages ?? 0;
  // The progress of an earlier batch says nothing about this run's end.
  const isLast = given === 100 && syncType !== undefined && COMPLETABLE_SYNC_TYPES.includes(syncType);
  return {
    ...run,
    ...(!isLast
      ? { phase: 'receiving', status: 'syncing', completedAt: null, explicitCompletion: false }
      : pendingMessages > 0
        ? { ...paused, phase: 'partial' }
        : { phase: 'completed', status: 'completed', completedAt: event.at, explicitCompletion: true }),
    ...(syncType !== undefined && { syncType }),
    ...(progress !== undefined && { progress }),
    lastEventAt: event.at,
    conversationIds: union(state.conversationIds, event.conversations),
    messageIds: union(state.messageIds, event.messages),
    receivedBatches: (state.receivedBatches ?? 0) + 1,
    pendingMessages,
  };
}

function union(known: readonly string[], added: readonly string[]): string[] {
  return [...new Set([...known, ...added])];
}

/** The run as pages see it: counts in place of the lists, and one phase for everything that is going on. */
export function historySyncSummary(state: HistorySyncState): HistorySyncSummary {
  const { conversationIds, messageIds, receivedMessageIds, ...run } = state;
  // Older versions called a run complete as soon as it fell silent.
  const isGuessed = state.status === 'completed' && !state.explicitCompletion;
  const shown = isGuessed ? { ...run, status: 'paused' as const, completedAt: null } : run;
  return {
    ...shown,
    phase: phaseOf(shown),
    conversations: conversationIds.length,
    messages: messageIds.length,
    ...(receivedMessageIds && { receivedMessages: receivedMessageIds.length }),
  };
}

function phaseOf(
  run: Pick<HistorySyncState, 'status' | 'phase' | 'cancelled' | 'error' | 'phoneRequest'>,
): HistoryPhase {
  const request = run.phoneRequest?.status;
  if (run.cancelled) return 'cancelled';
  if (run.error || request === 'failed') return 'failed';
  if (request === 'submitting') return 'requesting';
  if (request === 'waiting' || request === 'accepted') return 'waiting';
  if (request === 'no-response') return 'partial';
  if (run.status === 'completed') return 'completed';
  if (run.status === 'syncing') return run.phase === 'processing' ? 'processing' : 'receiving';
  return 'partial';
}
