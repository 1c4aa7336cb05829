import { useMutation } from '@tanstack/react-query';
import type { Account } from '../../../shared/types.ts';
import { apiClient } from '../../api/api-client.ts';
import { latestFailure } from '../../api/latest-failure.ts';
import { refreshReception } from '../../api/refresh.ts';
import { Button } from '../../ui/button.tsx';
import { CardPart } from '../../ui/card.tsx';
import { Modal } from '../../ui/modal.tsx';
import { AlertLine } from '../../ui/notes.tsx';
import styles from './reception-dialog.module.css';
import { receptionJobStateLabels, receptionStatus } from './reception-status.ts';
import { useChatReception } from './use-reception-overview.ts';

interface ReceptionDialogProps {
  account: Account;
  conversationId: string;
  onClose: () => void;
}

/** All that AI reception knows of one customer, and the words that it wants to send. */
export function ReceptionDialog({ account, conversationId, onClose }: ReceptionDialogProps) {
  const reception = useChatReception(conversationId);
  const approve = useMutation({ mutationFn: apiClient.approveReception, onSettled: refreshReception });
  const pause = useMutation({
    mutationFn: (paused: boolean) => apiClient.pauseReception(conversationId, paused),
    onSettled: refreshReception,
  });
  const { isActive, isOffline, isConfirmed, state, job, label, detail } = receptionStatus(
    account,
    conversationId,
    reception,
  );
  const isPaused = state?.paused ?? false;
  const failure = latestFailure(pause, approve);
  // The customer waits for us: nothing has been answered yet, not even in part.
  const isUnanswered = job?.status === 'review' || job?.status === 'cancelled';
  const usual = isActive
    ? `收到客户新消息后${isConfirmed ? '准备回复，由你确认后才发送' : '自动回复'}。你从手机或软件回复后，此客户会暂停 AI 接待。`
    : '在设置 → 翻译与 AI → AI 接待中选择账号和模型后开启。';

  return (
    <Modal
      title="客户 AI 接待"
      onClose={onClose}
      actions={
        isActive && (
          <Button busy={pause.isPending} disabled={!reception.data} onClick={() => pause.mutate(!isPaused)}>
            {isPaused ? '恢复此客户 AI 接待' : '暂停此客户，人工接管'}
          </Button>
        )
      }
    >
      <div className="stack" data-gap="wide">
        <div className="stack" data-gap="tight">
          <p className="strong">{label}</p>
          <p className="soft">{detail || usual}</p>
          {state?.needsHuman && !isPaused && !isUnanswered && (
            <p className="soft">已记录需业务员处理的部分，AI 继续接待客户的其他问题。</p>
          )}
        </div>
        {job?.status === 'review' && (
          <CardPart title="待确认的回复">
            <p className={styles.reply}>{job.reply}</p>
            {job.media && <p className="note">随这条回复发送产品图片。</p>}
            <div>
              <Button
                kind="primary"
                busy={approve.isPending}
                disabled={isPaused || !isActive || isOffline}
                onClick={() => approve.mutate(job)}
              >
                确认发送这条回复并接管
              </Button>
            </div>
          </CardPart>
        )}
        {failure && <AlertLine>{failure.message}</AlertLine>}
        {state?.summary && (
          <CardPart title="客户需求与下一步">
            <p>{state.summary}</p>
          </CardPart>
        )}
        {job && (
          <div className="stack note" data-gap="tight">
            <p>
              最近任务：{receptionJobStateLabels[job.status]}
              {/* Of a reply that was called off it may say to wait for the customer, who is waiting for us. */}
              {!(job.status === 'cancelled' && state?.needsHuman) && ` · ${job.reason}`}
              {(job.attempt ?? 0) > 1 && ` · 已尝试 ${job.attempt} 次`}
            </p>
            {job.sources && job.sources.length > 0 && <p>依据：{job.sources.join('、')}</p>}
            {job.errorCode && <p>错误分类：{job.errorCode}</p>}
          </div>
        )}
        <p className="note">恢复后等待客户新消息；已发起的渠道发送无法撤回。</p>
      </div>
    </Modal>
  );
}
