import { useQuery } from '@tanstack/react-query';
import { Check, CheckCheck } from 'lucide-react';
import { confirmedSend, sendStateText } from '../../../shared/messages/send-state.ts';
import type { RetainedSend } from '../../../shared/sending/send-queue-status.ts';
import type { Message, MessageStatus } from '../../../shared/types.ts';
import { lockEnd } from '../../accounts/new-chat-lock.ts';
import { queries } from '../../api/query-table.ts';
import styles from './message-row.module.css';

interface MessageStateProps {
  message: Message;
  /** What the send queue holds of it. */
  held: RetainedSend | undefined;
}

/** How far a sent message has come. */
export function MessageState({ message, held }: MessageStateProps) {
  const { status } = message;
  // An export doesn't say what became of a message.
  if (message.imported) return null;
  if (held?.state === 'sent') return '已发出但未记账，正在补记';
  if (status === 'queued' && message.media) return <WaitingFile message={message} />;
  if (status === 'failed' && held?.lockedUntil) {
    return <span className={tones[status]}>未发出，{lockEnd(held.lockedUntil)} 后可重试</span>;
  }
  // Once it has left the queue there is nothing to try again.
  if (status === 'failed') {
    return <span className={tones[status]}>{held?.canResend ? held.reason : '发送失败'}</span>;
  }
  if (!confirmedSend(message)) return <span className={tones[status]}>{sendStateText(status)}</span>;
  if (status !== 'read' && status !== 'delivered') return <Check role="img" aria-label="已发送" />;
  return (
    <>
      <CheckCheck className={status === 'read' ? styles.read : undefined} />
      {status === 'read' ? '已读' : '已送达'}
    </>
  );
}

/** A document that a person has found not to have left waits for that person, not for its turn. */
function WaitingFile({ message: { conversationId, clientMessageId, status } }: { message: Message }) {
  const { data } = useQuery({ ...queries.documents({ conversationId }), staleTime: 15_000 });
  const document = data?.find(({ id }) => id === clientMessageId);
  return document && document.status !== 'sending' ? '未发出' : sendStateText(status);
}

/** Of what a person has to look at. */
const tones: Partial<Record<MessageStatus, string>> = {
  failed: 'text-bad',
  unknown: 'text-attention',
  accepted: 'text-attention',
};
