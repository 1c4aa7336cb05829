import { useMutation } from '@tanstack/react-query';
import type { HistoryImportBatch } from '../../shared/history/history-records.ts';
import { useOpenConversation } from '../shell/use-open-conversation.ts';
import { bringIntoSight } from '../ui/bring-into-sight.ts';
import { Button } from '../ui/button.tsx';
import { AlertLine, Remark } from '../ui/notes.tsx';

interface ImportResultProps {
  result: HistoryImportBatch;
  onOpenChat: (() => void) | undefined;
}

export function ImportResult({ result, onOpenChat }: ImportResultProps) {
  const openConversation = useOpenConversation();
  const open = useMutation({
    mutationFn: (id: string) => openConversation(id),
    onSuccess: () => onOpenChat?.(),
  });
  const { status, newConversations, imported, duplicates, conversations } = result;
  const { unrecognizedLines, systemLines, missingAttachments, failed = 0, batchId, failureReason } = result;
  return (
    <section ref={bringIntoSight} role="status" aria-label="聊天导入结果">
      <Remark tone={status === 'completed' ? 'good' : 'attention'}>
        <p className="strong">
          {headings[status] ?? '导入完成'}：新增会话 {newConversations} · 新增消息 {imported} · 跳过重复{' '}
          {duplicates}
        </p>
        <p>
          未识别 {unrecognizedLines} 行；系统消息已跳过 {systemLines} 行。缺失附件 {missingAttachments.length}{' '}
          项；失败 {failed} 条；批次 {batchId}。{failureReason}
        </p>
        <div className="row wrap below">
          {conversations.map(({ id, name }) => (
            <Button key={id} size="small" disabled={open.isPending} onClick={() => open.mutate(id)}>
              打开 {name} 的会话
            </Button>
          ))}
        </div>
        {open.error && <AlertLine>{open.error.message}</AlertLine>}
      </Remark>
    </section>
  );
}

const headings: Partial<Record<HistoryImportBatch['status'], string>> = {
  partial: '部分完成',
  cancelled: '已取消',
};
