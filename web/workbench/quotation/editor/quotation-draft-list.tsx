import { useQuery } from '@tanstack/react-query';
import type { QuotationDraft } from '../../../../shared/quotation/quotation-draft.ts';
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

/** Quotations that are still being worked out, each with the way back to it. */
export function QuotationDraftList({ conversationId = 'all', onEdit }: QuotationDraftListProps) {
  const { data: drafts = [], error } = useQuery(queries.quotationDrafts(conversationId));
  if (error) return <AlertLine>{error.message}</AlertLine>;
  if (drafts.length === 0) return null;
  return (
    <section className="stack">
      <div className="row">
        <h2 className="heading">报价工作台草稿</h2>
        <span className="note">{drafts.length}</span>
        <PrivateMark>仅自己可见</PrivateMark>
      </div>
      <ul className={styles.drafts}>
        {drafts.map(({ id, title, lines, currency, quotationNumber, updatedAt }) => (
          <li key={id} className={styles.draft} data-quotation-draft={id}>
            <p className="note">内部报价草稿{quotationState(quotationNumber)}</p>
            <h3 className="strong clip" title={title}>
              <LatinText text={title} />
            </h3>
            <p className="soft">
              {lines.length} 款产品 · {lines.reduce((sum, { qty }) => sum + qty, 0)} 件 · {currency}
            </p>
            <p className="note">保存于 {formatLocalDateTime(updatedAt)}</p>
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
    </section>
  );
}

function quotationState(quotationNumber: QuotationDraft['quotationNumber']): string {
  if (quotationNumber === undefined) return '';
  return quotationNumber ? ` · 已生成报价单 ${quotationNumber}` : ' · 未生成单据';
}
