import {
  isServed,
  isUnderWay,
  type ReceptionConversationState,
  type ReceptionJob,
  type ReceptionJobState,
  type ReceptionOverview,
} from '../../../shared/reception/reception-records.ts';
import type { Account } from '../../../shared/types.ts';

export const receptionJobStateLabels: Record<ReceptionJobState, string> = {
  waiting: '整理来信',
  retrying: '自动重试',
  generating: '生成回复',
  review: '待确认发送',
  queued: '等待发送',
  dispatching: '正在发送',
  sent: '已回复',
  cancelled: '已取消',
  failed: '未完成',
  handoff: '待人工',
  uncertain: '待核对',
};

/** How things stand for one customer. */
interface ReceptionStatus {
  /** Reception is on, and for this account. */
  isActive: boolean;
  isOffline: boolean;
  /** Nothing leaves before a person has confirmed it. */
  isConfirmed: boolean;
  state: ReceptionConversationState | undefined;
  /** The one under way, else the last. */
  job: ReceptionJob | undefined;
  /** Why nothing is known, or nothing is answered. */
  failure: string;
  label: string;
  detail: string;
}

export function receptionStatus(
  account: Pick<Account, 'id' | 'status' | 'provider'>,
  conversationId: string,
  { data, error }: { data: ReceptionOverview | undefined; error: Error | null },
): ReceptionStatus {
  const isOfThis = (record: { conversationId: string }) => record.conversationId === conversationId;
  const state = data?.states.find(isOfThis);
  // After the computer's date was wrong, one that has ended may stand before it.
  const jobs = data?.jobs.filter(isOfThis) ?? [];
  const job = jobs.find(isUnderWay) ?? jobs[0];
  const isActive = data !== undefined && isServed(data.settings, account.id);
  const isOffline = account.status !== 'connected';
  const isConfirmed = data?.settings.deliveryMode === 'review' || account.provider !== 'demo';
  const failure = error?.message || data?.error || '';
  return {
    isActive,
    isOffline,
    isConfirmed,
    state,
    job,
    failure,
    detail: failure || state?.reason || (job && isUnderWay(job) ? job.reason : '') || '',
    label: labelOf(),
  };

  function labelOf(): string {
    if (error) return 'AI 状态未更新';
    if (!data) return '读取 AI 状态';
    if (data.error) return 'AI 接待异常';
    if (!isActive) return 'AI 已关闭';
    if (isOffline) return 'AI 等待连接';
    if (state?.paused) return '人工接管';
    if (job && isUnderWay(job)) return `AI ${receptionJobStateLabels[job.status]}`;
    if (state?.needsHuman) return 'AI 接待 · 有待办';
    return isConfirmed ? 'AI 接待 · 人工确认' : 'AI 接待中';
  }
}
