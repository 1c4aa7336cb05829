import { salesFeedbackLabels, salesOutcomeLabels } from '../../../../shared/crm/customer-sales.ts';
import type { CustomerSalesRecord, SalesRevisionEntry } from '../../../../shared/crm/sales-records.ts';
import { formatLocalDateTime } from '../../../format/dates.ts';
import { moneyText } from '../../../format/money.ts';
import { Button, ExternalLink } from '../../../ui/button.tsx';
import { CardBody } from '../../../ui/card.tsx';
import { Fold } from '../../../ui/fold.tsx';
import { LatinText } from '../../../ui/latin-text.tsx';
import type { CustomerContext } from './customer-context.ts';
import type { QuoteChoice } from './sales-records.tsx';

interface SalesRecordRowProps {
  record: CustomerSalesRecord;
  context: CustomerContext | undefined;
  quote: QuoteChoice | undefined;
  onEdit: () => void;
}

export function SalesRecordRow({ record, context, quote, onEdit }: SalesRecordRowProps) {
  const { id, current, history, quoteId } = record;
  const isRetracted = current.action === 'retract';
  const place = context?.label ?? '关联账号会话';
  return (
    <CardBody>
      <div className="stack" data-gap="tight">
        <div className="spread">
          <span className="strong">
            {valueLabel(current)}
            {isRetracted && ' · 已撤销'}
          </span>
          <span className="row">
            <span className="note no-wrap">{formatLocalDateTime(current.occurredAt)}</span>
            <Button size="small" kind="plain" onClick={onEdit}>
              {isRetracted ? '更正并恢复' : '更正 / 撤销'}
            </Button>
          </span>
        </div>
        <p className="note">
          <LatinText text={quoteId ? `${place} · ${quote?.label ?? '关联历史报价'}` : place} />
        </p>
        <p className="soft">
          <LatinText text={`${amountText(current)} · ${current.note || '未填写说明'}`} />
        </p>
        {linksIn(current.note).map((url) => (
          <span key={url}>
            <ExternalLink href={url}>打开外部记录：{url}</ExternalLink>
          </span>
        ))}
        <Fold form="line" title={`逐版历史（${history.length}）`}>
          <p className="note">
            <LatinText text={`记录 ID：${id}`} />
          </p>
          {history.map((revision) => (
            <Revision key={revision.id} revision={revision} />
          ))}
        </Fold>
      </div>
    </CardBody>
  );
}

const actionLabels = { create: '新增', correct: '更正', retract: '撤销' };

function Revision({ revision }: { revision: SalesRevisionEntry }) {
  const { version, action, note, reason, occurredAt, createdAt, actorUserId } = revision;
  const times = `发生：${formatLocalDateTime(occurredAt)} · 记录：${formatLocalDateTime(createdAt)}`;
  return (
    <div>
      <p>
        <LatinText
          text={`第 ${version} 版 · ${actionLabels[action]} · ${valueLabel(revision)} · ${amountText(revision)}`}
        />
      </p>
      <p className="soft">
        {note || '未填写说明'}
        {reason && ` · 原因：${reason}`}
      </p>
      <p className="note">
        <LatinText text={`${times} · 操作人：${actorUserId}`} />
      </p>
    </div>
  );
}

function valueLabel({ feedback, outcome }: SalesRevisionEntry): string {
  if (outcome) return salesOutcomeLabels[outcome];
  return feedback ? salesFeedbackLabels[feedback] : '—';
}

function amountText({ currency, amount }: SalesRevisionEntry): string {
  return amount === null ? '金额待确认' : moneyText(currency, amount);
}

/** The web addresses in a note. One with a login in it is no link: it would be sent along. */
function linksIn(note: string | null): string[] {
  const addresses = (note ?? '').match(/https?:\/\/[^\s<>"，。]+/gi) ?? [];
  return [...new Set(addresses)].filter((address) => {
    const url = URL.parse(address);
    return url && !url.username && !url.password;
  });
}
