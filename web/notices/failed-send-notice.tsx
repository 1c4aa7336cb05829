import { useMutation } from '@tanstack/react-query';
import { CircleAlert, CircleQuestionMark, Clock, X } from 'lucide-react';
import type { RetainedSend } from '../../shared/sending/send-queue-status.ts';
import { lockEnd } from '../accounts/new-chat-lock.ts';
import { apiClient } from '../api/api-client.ts';
import { latestFailure } from '../api/latest-failure.ts';
import { queryClient } from '../api/query-client.ts';
import { queryKeys } from '../api/query-keys.ts';
import { formatLocalClock, formatLocalDay } from '../format/dates.ts';
import { useOpenConversation } from '../shell/use-open-conversation.ts';
import { Button, IconButton } from '../ui/button.tsx';
import { Fold } from '../ui/fold.tsx';
import { AlertLine } from '../ui/notes.tsx';
import { Notice } from '../ui/notice.tsx';
import styles from './failed-send-notice.module.css';

type Decision = 'retry' | 'resend' | 'mark-sent' | 'dismiss';

const questions: Record<Decision, string> = {
  retry: '确认重试这一条消息？',
  resend: '请先核对对方是否已收到。确定重新发送？这可能产生重复消息。',
  'mark-sent': '请在原聊天核对对方已收到。确认仅标记为已发送？此操作不会发送。',
  dismiss: '确认不再发送这一条消息？它会留在聊天中，标为发送失败。',
};

const looks = {
  failed: { tone: 'bad', icon: <CircleAlert /> },
  unknown: { tone: 'attention', icon: <CircleQuestionMark /> },
  // It has left, and is recorded without anybody's help.
  sent: { icon: <Clock /> },
} as const;

/** A message that did not leave, or of which nobody knows. Only the user decides whether it is sent again. */
export function FailedSendNotice({ send }: { send: RetainedSend }) {
  const openConversation = useOpenConversation();
  const decide = useMutation({
    mutationFn: (decision: Decision) =>
      decision === 'retry'
        ? apiClient.retryQueuedSend(send.id)
        : apiClient.resolveQueuedSend({ id: send.id, action: decision }),
    onSuccess: () =>
      Promise.all([
        queryClient.invalidateQueries({ queryKey: queryKeys.sendQueue }),
        queryClient.invalidateQueries({ queryKey: ['messages'] }),
      ]),
  });
  const open = useMutation({
    mutationFn: () => openConversation(send.conversationId, send.messageId ?? undefined),
  });
  const isUnknown = send.state === 'unknown';
  const error = latestFailure(decide, open);

  function ask(decision: Decision) {
    if (confirm(`${description(send).join('\n')}\n\n${questions[decision]}`)) decide.mutate(decision);
  }

  const reason = send.lockedUntil
    ? `${lockEnd(send.lockedUntil)} 后可重试，WhatsApp 暂时限制此账号联系新客户`
    : send.reason;
  const names = `${send.accountName} → ${send.customerName}`;
  const attachment = send.attachmentName ? `附件 ${send.attachmentName} · ` : '';
  return (
    <Notice
      {...looks[send.state]}
      actions={
        <>
          {isUnknown && (
            <>
              <Button size="small" disabled={decide.isPending} onClick={() => ask('mark-sent')}>
                标记为已发送
              </Button>
              <Button
                size="small"
                disabled={decide.isPending || !send.canResend}
                title={send.canResend ? '请先核对对方是否已收到，重新发送可能产生重复消息' : send.reason}
                onClick={() => ask('resend')}
              >
                重新发送
              </Button>
            </>
          )}
          {send.state === 'failed' && (
            <Button size="small" disabled={decide.isPending || !send.canResend} onClick={() => ask('retry')}>
              重试发送
            </Button>
          )}
          <Button size="small" kind="plain" disabled={open.isPending} onClick={() => open.mutate()}>
            查看聊天与原消息
          </Button>
          {send.state === 'failed' && (
            <IconButton
              label="关闭发送失败提醒"
              title="关闭"
              size="small"
              disabled={decide.isPending}
              // Only one that could still go out is lost with its notice.
              onClick={() => (send.canResend || send.lockedUntil ? ask('dismiss') : decide.mutate('dismiss'))}
            >
              <X />
            </IconButton>
          )}
        </>
      }
    >
      <p className={styles.summary}>
        <span className={`${styles.account} clip`} title={names}>
          {send.accountName}
        </span>
        <span className="clip" title={names}>
          {` → ${send.customerName}`}
        </span>
        <span className={`${styles.facts} clip`} title={reason}>
          {` · ${timeOf(send)} · ${reason} · 消息已保留`}
        </span>
      </p>
      <Fold form="line" title={attachment + (send.body.slice(0, 100) || '查看消息详情')}>
        <div className="note">
          {description(send).map((line) => (
            <p key={line}>{line}</p>
          ))}
        </div>
      </Fold>
      {error && <AlertLine>{error.message}</AlertLine>}
    </Notice>
  );
}

function description(send: RetainedSend): string[] {
  return [
    `账号：${send.accountName}`,
    `客户：${send.customerName}`,
    `时间：${timeOf(send)}`,
    ...(send.attachmentName ? [`附件：${send.attachmentName}`] : []),
    `原文：${send.body || '无文本正文'}`,
  ];
}

function timeOf({ createdAt }: RetainedSend): string {
  return `${formatLocalDay(createdAt)} ${formatLocalClock(createdAt)}`;
}
