import { Clock, TriangleAlert } from 'lucide-react';
import { Notice } from '../ui/notice.tsx';
import { FailedSendNotice } from './failed-send-notice.tsx';
import { useOperationStatus } from './use-operation-status.ts';

/** What the server still sends, and every message that a person has to decide about. */
export function SendingNotices() {
  const { data: status } = useOperationStatus();
  if (!status) return null;
  const { warnings, queued, failed } = status;
  return (
    <>
      {failed.map((send) => (
        <FailedSendNotice key={send.id} send={send} />
      ))}
      {warnings.map((warning) => (
        <Notice key={warning} tone="attention" icon={<TriangleAlert />}>
          {warning}
        </Notice>
      ))}
      {queued > 0 && (
        <Notice icon={<Clock />}>
          <span role="status">{queued} 条消息正在处理</span>
        </Notice>
      )}
    </>
  );
}
