import { useQuery } from '@tanstack/react-query';
import { CalendarClock, X } from 'lucide-react';
import { useState } from 'react';
import { latestRevisions } from '../../shared/documents/quotation-family.ts';
import { documentDay, documentValidity } from '../../shared/documents/validity.ts';
import { queries } from '../api/query-table.ts';
import { usePolling } from '../api/use-polling.ts';
import { IconButton, TextButton } from '../ui/button.tsx';
import { Notice } from '../ui/notice.tsx';
import { useDocumentWindow } from '../workbench/documents/use-document-window.tsx';

/** Tells of quotations that customers can't accept any more, or soon. Closed, it comes back once others join them. */
export function QuotationExpiryNotice() {
  const refetchInterval = usePolling(60_000);
  const { data = [] } = useQuery({ ...queries.documents({ type: 'QUOTATION' }), refetchInterval });
  const [dismissed, setDismissed] = useState('');
  const { openDocument, documentWindow } = useDocumentWindow();

  const today = documentDay();
  const due = latestRevisions(data.filter(({ status }) => status !== 'void')).filter((quotation) => {
    const { expired, expiring } = documentValidity(quotation, today);
    return expired || expiring;
  });
  const [first] = due;
  const key = due
    .map(({ id, payload }) => `${id}:${payload.validUntil}`)
    .sort()
    .join('|');
  if (!first || key === dismissed) return documentWindow;
  const { days, expired } = documentValidity(first, today);
  return (
    <>
      <Notice
        tone="attention"
        icon={<CalendarClock />}
        actions={
          <IconButton label="关闭报价有效期提示" title="关闭" size="small" onClick={() => setDismissed(key)}>
            <X />
          </IconButton>
        }
      >
        <TextButton onClick={() => openDocument(first)}>
          {first.number} {expired ? '已过期' : `还有 ${days} 天到期`}
          {due.length > 1 && `（共 ${due.length} 份需关注）`} · 去续报
        </TextButton>
      </Notice>
      {documentWindow}
    </>
  );
}
