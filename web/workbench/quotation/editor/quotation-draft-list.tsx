import { useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import { isQuoted, type QuotationDraft } from '../../../../shared/quotation/quotation-draft.ts';
import { apiClient } from '../../../api/api-client.ts';
import { queries } from '../../../api/query-table.ts';
import { formatLocalDateTime } from '../../../format/dates.ts';
import { Button } from '../../../ui/button.tsx';
import { LatinText } from '../../../ui/latin-text.tsx';
import { AlertLine } from '../../../ui/notes.tsx';
import { PrivateMark } from '../../../ui/private-mark.tsx';
import { DeleteQuotationDraftDialog } from './delete-quotation-draft.tsx';
import styles from './quotation-draft-list.module.css';

interface QuotationDraftListProps {
  /** Of one customer, or of all. */
  conversationId?: string;
  onEdit: (draftId: string) => void;
}

/** One row: what stands below them is looked for more often. */
const FIRST_SHOWN = 3;

/** Quotations that are still being worked out, each with the way back to it. */
export function QuotationDraftList({ conversationId = 'all', onEdit }: QuotationDraftListProps) {
  const { data = [], error } = useQuery(queries.quotationDrafts(conversationId));
  const { data: chats } = useQuery({ ...queries.conversationChoices, enabled: data.length > 0 });
  const [isWhole, setIsWhole] = useState(false);
  if (error) return <AlertLine>{error.message}</AlertLine>;
  const drafts = data.filter((draft) => !isQuoted(draft));
  if (drafts.length === 0) return null;
  const customerOf = (id: string | null) => chats?.find((chat) => chat.id === id)?.contactName;
  const shown = isWhole ? drafts : drafts.slice(0, FIRST_SHOWN);
  return (
    <section className="stack">
      <div className="row">
        <h2 className="heading">报价工作台草稿</h2>
        <span className="note">{drafts.length}</span>
        <PrivateMark>仅自己可见</PrivateMark>
      </div>
      <ul className={styles.drafts}>
        {shown.map(({ id, title, conversationId: chatId, lines, currency, quotationNumber, updatedAt }) => (
          <li key={id} className={styles.draft} data-quotation-draft={id}>
            <p className="note">内部报价草稿{quotationState(quotationNumber)}</p>
            <h3 className="strong clip" title={title}>
              <LatinText text={title} />
            </h3>
            <p className="soft">
              {lines.length} 款产品 · {lines.reduce((sum, { qty }) => sum + qty, 0)} 件 · {currency}
            </p>
            <p className="note clip">
              {chats && <LatinText text={`${customerOf(chatId) ?? '未选客户'} · `} />}
              保存于 {formatLocalDateTime(updatedAt)}
            </p>
            <div className="row wrap">
              <Button size="small" onClick={() => onEdit(id)}>
                继续修改
              </Button>
              <DeleteQuotationDraftDialog
                title={title}
                size="small"
                remove={() => apiClient.deleteQuotationDraft(id)}
              />
            </div>
          </li>
        ))}
      </ul>
      {drafts.length > FIRST_SHOWN && (
        <div>
          <Button size="small" aria-expanded={isWhole} onClick={() => setIsWhole(!isWhole)}>
            {isWhole ? '收起' : `显示全部 ${drafts.length} 份`}
          </Button>
        </div>
      )}
    </section>
  );
}

function quotationState(quotationNumber: QuotationDraft['quotationNumber']): string {
  if (quotationNumber === undefined) return '';
  return quotationNumber ? ` · 已生成报价单 ${quotationNumber}` : ' · 未生成单据';
}
