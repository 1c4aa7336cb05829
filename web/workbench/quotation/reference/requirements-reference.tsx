/*
 * Shows a conversation's confirmed requirements beside a quotation, polled from the server while
 * mounted and never written back. One query drives the whole fold: its error, pending and data
 * states each pick their own line, and the shared field list sets which facts appear and in what
 * order.
 */
import { useQuery } from '@tanstack/react-query';
import { requirementFields, requirementLabels } from '../../../../shared/crm/requirement-fields.ts';
import { hasLostSource } from '../../../../shared/crm/requirement-state.ts';
import { queries } from '../../../api/query-table.ts';
import { usePolling } from '../../../api/use-polling.ts';
import { Facts } from '../../../ui/card.tsx';
import { Fold } from '../../../ui/fold.tsx';
import { LatinText } from '../../../ui/latin-text.tsx';
import { StatusLine } from '../../../ui/notes.tsx';
import { LoadError } from '../../../ui/placeholders.tsx';

interface RequirementsReferenceProps {
  conversationId: string;
  open?: true;
}

/** What the customer wants, as a person has confirmed it. It is only read here. */
export function RequirementsReference({ conversationId, open }: RequirementsReferenceProps) {
  // With retry off, a failed read shows its error at once, and the retry button or the next poll
  // asks again.
  const { data, error, isPending, isFetching, refetch } = useQuery({
    ...queries.conversationRequirements(conversationId),
    retry: false,
    refetchInterval: usePolling(15_000),
  });
  // Null data is a successful answer meaning nothing is confirmed; undefined means no answer yet.
  // A failed refetch keeps the earlier data, so the error can stand above facts still shown.
  return (
    <Fold title="客户需求 · 人工确认参考" {...(open && { open })}>
      <p className="note">
        仅供核对，请手动填写报价。文本产品须匹配产品库；目标价不代表最终售价，期望日期不代表交期承诺。
      </p>
      {error && <LoadError message={`需求读取失败 ${error.message}`} busy={isFetching} onRetry={refetch} />}
      {isPending && <StatusLine busy>正在读取需求…</StatusLine>}
      {data === null && <p className="soft">尚无已确认需求，可到客户档案录入。</p>}
      {data && (
        <Facts
          facts={requirementFields.map((field) => [
            requirementLabels[field],
            <span key={field}>
              {data.confirmed[field] === null ? '待确认' : <LatinText text={data.confirmed[field]} />}
              {hasLostSource(data, field) && (
                <span className="text-attention"> · 来源失效，待复核（值保留）</span>
              )}
            </span>,
          ])}
        />
      )}
    </Fold>
  );
}
