import { useMutation } from '@tanstack/react-query';
import { useSyncExternalStore } from 'react';
import type { HistoryImportBatch } from '../../shared/history/history-records.ts';
import { apiClient } from '../api/api-client.ts';
import { queryClient } from '../api/query-client.ts';
import { queryKeys } from '../api/query-keys.ts';
import { formatLocalDateTime } from '../format/dates.ts';
import { Badge, type Tone } from '../ui/badge.tsx';
import { Button } from '../ui/button.tsx';
import { Card, ListRow, RowText } from '../ui/card.tsx';
import { AlertLine } from '../ui/notes.tsx';
import { batchLabels } from './history-labels.ts';
import { chatImportSessionFor, type ImportState } from './import-session.ts';

interface ImportBatchListProps {
  accountId: string | undefined;
  /** Of all accounts. */
  batches: readonly HistoryImportBatch[];
  onShowImport: () => void;
}

/** The files that were brought over into an account, and the one that is at work. */
export function ImportBatchList({ accountId, batches, onShowImport }: ImportBatchListProps) {
  const session = chatImportSessionFor(accountId ?? 'unselected');
  const current = useSyncExternalStore(session.subscribe, session.snapshot);
  const cancel = useMutation({
    async mutationFn(batchId: string) {
      // The session also stops waiting for its own import.
      const isOwn = current.busy === 'importing' && current.preview?.previewId === batchId;
      if (isOwn) await session.cancel();
      else await apiClient.cancelWhatsAppHistory(batchId);
    },
    onSettled: () => queryClient.invalidateQueries({ queryKey: queryKeys.historyTasks }),
  });
  const isUnderWay = current.busy !== '' || (current.preview && !current.result);
  const ownBatches = batches.filter((batch) => batch.accountId === accountId);

  return (
    <section className="stack" aria-label="文件导入任务">
      <h3 className="heading">文件导入批次</h3>
      {isUnderWay && (
        <div className="spread">
          <p>{currentWords(current)}</p>
          <Button size="small" onClick={onShowImport}>
            查看当前导入
          </Button>
        </div>
      )}
      {isUnderWay && current.error && <AlertLine>{current.error}</AlertLine>}
      {ownBatches.length > 0 && (
        <Card>
          {ownBatches.map((batch) => (
            <BatchRow
              key={batch.batchId}
              batch={batch}
              isCancelling={cancel.isPending}
              onCancel={() => cancel.mutate(batch.batchId)}
            />
          ))}
        </Card>
      )}
      {cancel.error && <AlertLine>{cancel.error.message}</AlertLine>}
      <p className="note">文件任务中断后，请重新选择原文件、时区和会话预览后重试，已有记录按来源去重。</p>
    </section>
  );
}

function currentWords({ file, busy, progress }: ImportState): string {
  const steps = { importing: '正在保存', parsing: '读取 / 解析中', '': '等待映射确认' };
  const lines = progress && ` · 已处理 ${progress.processed} / ${progress.total} 行`;
  return `当前文件：${file?.name ?? '聊天文件'} · ${steps[busy]}${lines ?? ''}`;
}

const tones: Partial<Record<HistoryImportBatch['status'], Tone>> = {
  processing: 'waiting',
  partial: 'attention',
  completed: 'good',
  failed: 'bad',
};

interface BatchRowProps {
  batch: HistoryImportBatch;
  isCancelling: boolean;
  onCancel: () => void;
}

function BatchRow({ batch, isCancelling, onCancel }: BatchRowProps) {
  const { sourceName, status, parsed, imported, duplicates, failed = 0, missingAttachments } = batch;
  const { firstMessageAt, lastMessageAt, timeZone, failureReason, conversations } = batch;
  const time = (instant: string | null) => (instant ? formatLocalDateTime(instant) : '未知');
  return (
    <ListRow>
      <RowText>
        <p className="strong clip" title={sourceName}>
          {sourceName || '聊天文件'}
        </p>
        <p className="note">
          接收 {parsed} · 保存 {imported} · 跳过 {duplicates} · 失败 {failed} · 缺附件{' '}
          {missingAttachments.length}
        </p>
        <p className="note">
          {time(firstMessageAt)} 至 {time(lastMessageAt)} · {timeZone} · 完整性未保证
        </p>
        {failureReason && <p className="note text-bad">{failureReason}</p>}
        <p className="note">{conversations.map(({ name }) => name).join('、')}</p>
      </RowText>
      <Badge form="plain" tone={tones[status]}>
        {batchLabels[status] ?? '旧批次状态待核实'}
      </Badge>
      {status === 'processing' && (
        <Button size="small" disabled={isCancelling} onClick={onCancel}>
          取消文件任务
        </Button>
      )}
    </ListRow>
  );
}
