import { MessageSquare } from 'lucide-react';
import {
  type CustomerRow as Customer,
  type CustomerView,
  customerViewAction,
} from '../../../../shared/crm/crm-customer.ts';
import { isSuggestion } from '../../../../shared/crm/crm-overview.ts';
import { formatShanghaiDateTime } from '../../../format/dates.ts';
import { Avatar } from '../../../ui/avatar.tsx';
import { IconButton } from '../../../ui/button.tsx';
import { LatinText } from '../../../ui/latin-text.tsx';
import { stageSources, stageSurety } from '../stage-source.ts';
import styles from './customers.module.css';

interface CustomerRowProps {
  customer: Customer;
  view: CustomerView;
  now: number;
  /** One line, without what only explains. */
  isCompact: boolean;
  isChosen: boolean;
  isOpening: boolean;
  onChoose: () => void;
  onChat: () => void;
}

export function CustomerRow({
  customer,
  view,
  now,
  isCompact,
  isChosen,
  isOpening,
  onChoose,
  onChat,
}: CustomerRowProps) {
  const { name, company, phone, accounts, stage, salesProgress, blocker, lastAt } = customer;
  const { rawValue, source } = salesProgress;
  const action = customerViewAction(customer, view, now);
  const nextAction = action?.nextAction || customer.nextAction || '—';
  const dueAt = action?.dueAt ?? customer.dueAt;
  const isOverdue = action !== undefined && !isSuggestion(action) && Date.parse(action.dueAt ?? '') < now;
  const cut = isCompact ? 'clip' : 'two-lines';
  return (
    // The button on the name does the same for keyboard and screen reader.
    <tr className={styles.row} aria-selected={isChosen} onClick={onChoose}>
      <td>
        <div className="row">
          <Avatar name={name} person={phone} size={26} />
          <div className="grow">
            <button
              type="button"
              className={styles.name}
              title={[name, company, phone].filter(Boolean).join(' · ')}
              aria-label={`查看 ${name} 客户详情`}
            >
              <LatinText text={name} />
            </button>
            {!isCompact && <p className="note clip">{accounts.join('、')}</p>}
          </div>
          <IconButton
            size="small"
            label="去聊天"
            disabled={isOpening}
            onClick={(event) => {
              event.stopPropagation();
              onChat();
            }}
          >
            <MessageSquare />
          </IconButton>
        </div>
      </td>
      <td title={company}>
        <p className={cut}>
          <LatinText text={company || '—'} />
        </p>
      </td>
      <td className="no-wrap">
        <LatinText text={phone} />
      </td>
      <td title={rawValue ? `原值：${rawValue} · 来源：${stageSources[source]}` : stage}>
        <p className="clip">{stage}</p>
        {!isCompact && <p className="note">{stageSurety(salesProgress)}</p>}
      </td>
      <td>
        <p className="no-wrap">{formatShanghaiDateTime(lastAt)}</p>
        {!isCompact && <Contacts customer={customer} view={view} />}
      </td>
      <td title={blocker}>
        <p className={cut}>
          <LatinText text={blocker || '—'} />
        </p>
      </td>
      <td title={nextAction}>
        <p className={cut}>
          <LatinText text={view === 'waiting' ? '回复客户消息' : nextAction} />
        </p>
      </td>
      <td className={isOverdue ? 'no-wrap text-bad' : 'no-wrap'}>{formatShanghaiDateTime(dueAt)}</td>
    </tr>
  );
}

/** Who wrote last, and where the customer waits. */
function Contacts({ customer, view }: { customer: Customer; view: CustomerView }) {
  const { lastCustomerAt, lastOurAt, waitingConversations } = customer;
  const [first] = waitingConversations;
  return (
    <>
      <p className="note no-wrap">客户：{formatShanghaiDateTime(lastCustomerAt)}</p>
      <p className="note no-wrap">我方：{formatShanghaiDateTime(lastOurAt)}</p>
      {view === 'waiting' && first && (
        <p className="note">
          待回复：{waitingConversations.map(({ accountName }) => accountName).join('、')} ·{' '}
          {formatShanghaiDateTime(first.at)}
        </p>
      )}
    </>
  );
}
