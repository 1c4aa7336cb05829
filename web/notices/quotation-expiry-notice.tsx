import { useQuery } from '@tanstack/react-query';
import { CalendarClock, X } from 'lucide-react';
import type { DueQuotations } from '../../shared/documents/document-types.ts';
import { documentValidity } from '../../shared/documents/validity.ts';
import { queries } from '../api/query-table.ts';
import { usePolling } from '../api/use-polling.ts';
import { IconButton, TextButton } from '../ui/button.tsx';
import { Notice } from '../ui/notice.tsx';
import { type OpenDocument, useDocumentWindow } from '../workbench/documents/use-document-window.tsx';

interface QuotationExpiryNoticeProps {
  /** Which quotations it was closed for. It comes back once others join them. */
  dismissed: string;
  onDismiss: (due: string) => void;
}

/** Tells of quotations that customers can't accept any more, or soon. */
export function QuotationExpiryNotice({ dismissed, onDismiss }: QuotationExpiryNoticeProps) {
  const refetchInterval = usePolling(60_000);
  const { data: due } = useQuery({ ...queries.dueQuotations, refetchInterval });
  const { openDocument, documentWindow } = useDocumentWindow();
  return (
    <>
      {due && due.key !== dismissed && (
        <DueNotice due={due} onOpen={openDocument} onClose={() => onDismiss(due.key)} />
      )}
      {/* In the same place without the notice, too, which the renewal ends while it is still open. */}
      {documentWindow}
    </>
  );
}

interface DueNoticeProps {
  due: DueQuotations;
  onOpen: OpenDocument;
  onClose: () => void;
}

function DueNotice({ due: { first, count }, onOpen, onClose }: DueNoticeProps) {
  if (!first) return null;
  const { days, expired } = documentValidity({ payload: first });
  return (
    <Notice
      tone="attention"
      icon={<CalendarClock />}
      actions={
        <IconButton label="关闭报价有效期提示" title="关闭" size="small" onClick={onClose}>
          <X />
        </IconButton>
      }
    >
      <TextButton onClick={() => onOpen(first.id)}>
        {first.number} {expired ? '已过期' : `还有 ${days} 天到期`}
        {count > 1 && `（共 ${count} 份需关注）`} · 去续报
      </TextButton>
    </Notice>
  );
}
