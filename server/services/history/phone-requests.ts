import { DomainError } from '../../../shared/domain-error.ts';
import type { HistoryPhoneRequest } from '../../../shared/history/history-records.ts';
import {
  HISTORY_REQUEST_TIMEOUT_MS,
  type HistorySyncState,
  isAnswerTo,
} from '../../../shared/history/history-sync.ts';

// What an account's run knows of its requests to the phone, which may answer late, twice or never.

const KEPT_REQUESTS = 20;
const KEPT_TRANSPORT_IDS = 500;
const REQUESTS_AT_ONCE = 10;

const isOpen = ({ status }: HistoryPhoneRequest) => ['submitting', 'waiting', 'accepted'].includes(status);

const isOverdue = ({ startedAt }: HistoryPhoneRequest, now: number) =>
  now - Date.parse(startedAt) >= HISTORY_REQUEST_TIMEOUT_MS;

export function requestsOf({ phoneRequests, phoneRequest }: HistorySyncState): HistoryPhoneRequest[] {
  return phoneRequests ?? (phoneRequest ? [phoneRequest] : []);
}

export function withRequests(state: HistorySyncState, requests: HistoryPhoneRequest[]): HistorySyncState {
  const latest = requests.at(-1);
  return latest ? { ...state, phoneRequest: latest, phoneRequests: requests.slice(-KEPT_REQUESTS) } : state;
}

/** Refuses a request while another one asks for the same. Gives whether any is still waiting for its answer. */
export function admitRequest(state: HistorySyncState, request: HistoryPhoneRequest, now: number): boolean {
  const active = requestsOf(state).filter((other) => isOpen(other) && !isOverdue(other, now));
  const conflicts = active.some(
    (other) =>
      other.kind === 'initial' ||
      request.kind === 'initial' ||
      other.conversationId === request.conversationId,
  );
  if (conflicts || active.length >= REQUESTS_AT_ONCE) {
    throw new DomainError('HISTORY_REQUEST_PENDING', 409, '上一次历史请求仍在等待手机返回，请查看同步详情');
  }
  return active.length > 0;
}

export function changeRequest(
  state: HistorySyncState,
  id: string,
  patch: Partial<HistoryPhoneRequest>,
): HistorySyncState {
  const requests = requestsOf(state).map((request) =>
    request.id === id ? { ...request, ...applicable(patch, request, state) } : request,
  );
  return rememberCancelled(withRequests(state, requests));
}

function applicable(
  patch: Partial<HistoryPhoneRequest>,
  request: HistoryPhoneRequest,
  state: HistorySyncState,
): Partial<HistoryPhoneRequest> {
  if (state.cancelled || request.status === 'cancelled') {
    return patch.transportId ? { transportId: patch.transportId } : {};
  }
  // The phone's answer or the time limit came before the request was known to be on its way.
  const comesLate = patch.status === 'waiting' && request.status !== 'submitting';
  return comesLate ? { ...patch, status: request.status } : patch;
}

/** Ends what waits for an answer; the same state when nothing does. */
function endOpenRequests(
  state: HistorySyncState,
  message: string,
  isOver: (request: HistoryPhoneRequest) => boolean = () => true,
): HistorySyncState {
  const ends = (request: HistoryPhoneRequest) => isOpen(request) && isOver(request);
  const requests = requestsOf(state);
  if (!requests.some(ends)) return state;
  return withRequests(
    state,
    requests.map((request) => (ends(request) ? { ...request, status: 'no-response', message } : request)),
  );
}

export function timeOutRequests(state: HistorySyncState, now: number): HistorySyncState {
  const message = '等待设备超过90秒；请检查手机联网或选择文件导入';
  return endOpenRequests(state, message, (request) => isOverdue(request, now));
}

/** For a run that the end of the server has cut off. Nothing is asked of the phone again. */
export function interruptRequests(state: HistorySyncState): HistorySyncState {
  return endOpenRequests(state, '上次运行中断，未自动重发；请检查已有记录后明确重试');
}

export function cancelRequests(state: HistorySyncState): HistorySyncState {
  const message = '已停止本轮任务，已保存记录保留；无法撤回已提交的手机请求';
  const requests = requestsOf(state).map((request, index, { length }) => ({
    ...request,
    status: 'cancelled' as const,
    ...(index === length - 1 && { message }),
  }));
  return rememberCancelled(withRequests(state, requests));
}

function rememberCancelled(state: HistorySyncState): HistorySyncState {
  const cancelled = requestsOf(state)
    .filter(({ status }) => status === 'cancelled')
    .flatMap(({ transportId, earlierTransportIds = [] }) => [
      ...earlierTransportIds,
      ...(transportId ? [transportId] : []),
    ]);
  if (cancelled.length === 0) return state;
  const ids = new Set([...(state.cancelledTransportIds ?? []), ...cancelled]);
  return { ...state, cancelledTransportIds: [...ids].slice(-KEPT_TRANSPORT_IDS) };
}

/** Whether history that came as this answer belongs to a request that was called off. */
export function isStaleAnswer(state: HistorySyncState, transportId: string | undefined): boolean {
  if (state.cancelled) return true;
  if (transportId && state.cancelledTransportIds?.includes(transportId)) return true;
  if (!state.requireRequestCorrelation) return false;
  return !requestsOf(state).some(
    (request) => request.status !== 'cancelled' && isAnswerTo(request, transportId),
  );
}
