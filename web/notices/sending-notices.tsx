import { Clock, TriangleAlert, Unplug } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { RetainedSend } from '../../shared/sending/send-queue-status.ts';
import { compareCodeUnits } from '../../shared/text.ts';
import { Notice } from '../ui/notice.tsx';
import { FailedSendNotice } from './failed-send-notice.tsx';
import { useSendQueue } from './use-send-queue.ts';

/** Longer than a message usually waits for its turn. */
const LONG_MS = 10_000;

/** What the server still sends, and every message that a person has to decide about. */
export function SendingNotices() {
  const { data: status, error } = useSendQueue();
  if (!status) return null;
  const { warnings, queued, failed } = status;
  return (
    <>
      {error && (
        // Whatever else the page shows is from before: also that an account is online.
        <Notice tone="attention" icon={<Unplug />}>
          <p role="alert">{error.message}</p>
        </Notice>
      )}
      {newestFirst(failed).map((send) => (
        <FailedSendNotice key={send.id} send={send} />
      ))}
      {warnings.map((warning) => (
        <Notice key={warning} tone="attention" icon={<TriangleAlert />}>
          {warning}
        </Notice>
      ))}
      {queued > 0 && <QueuedNotice queued={queued} />}
    </>
  );
}

/** The one that the user has just sent stands in sight, however many were left before it. */
function newestFirst(sends: readonly RetainedSend[]): RetainedSend[] {
  return sends.toSorted((a, b) => compareCodeUnits(b.createdAt, a.createdAt));
}

/** Comes late: a line that came and went with every message would move the whole page each time. */
function QueuedNotice({ queued }: { queued: number }) {
  const [isLong, setIsLong] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setIsLong(true), LONG_MS);
    return () => clearTimeout(timer);
  }, []);
  if (!isLong) return null;
  return (
    <Notice icon={<Clock />}>
      <span role="status">{queued} 条消息正在处理</span>
    </Notice>
  );
}
