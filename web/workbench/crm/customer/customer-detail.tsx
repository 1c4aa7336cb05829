import { MessageSquare } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import type { CustomerProfile } from '../../../../shared/crm/customer-profile.ts';
import { customerSalesOwnerScope } from '../../../../shared/crm/sales-records.ts';
import { formatGrouped } from '../../../../shared/rounding.ts';
import { useAccounts } from '../../../api/queries.ts';
import { formatShanghaiDateTime } from '../../../format/dates.ts';
import { Button, TextButton } from '../../../ui/button.tsx';
import { Facts } from '../../../ui/card.tsx';
import { LatinText } from '../../../ui/latin-text.tsx';
import { CustomerNoteEditor } from './customer-note-editor.tsx';
import { CustomerRequirements } from './customer-requirements.tsx';
import { CustomerTimeline } from './customer-timeline.tsx';
import { FollowUpEntryForm } from './follow-up-entry-form.tsx';
import { SalesRecords } from './sales-records.tsx';
import { SalesSummary } from './sales-summary.tsx';

interface CustomerDetailProps {
  profile: CustomerProfile;
  isOpening: boolean;
  onConversation: (conversationId: string, messageId?: string) => void;
  /** For a customer whom nobody has written to yet. */
  onFirstConversation: () => void;
  onQuote: () => void;
}

const origins: Record<string, string> = {
  chat: '聊天',
  manual: '手工',
  import: '导入',
  history_sync: '导入 · 历史同步',
};

export function CustomerDetail({
  profile,
  isOpening,
  onConversation,
  onFirstConversation,
  onQuote,
}: CustomerDetailProps) {
  const { customer, conversations, documents, quotedAmounts } = profile;
  const accounts = useAccounts();
  const [isNoting, setIsNoting] = useState(false);
  const scopeKey = customerSalesOwnerScope(accounts.data ?? [], customer.accountIds);
  const scope = scopeKey ? { scopeKey, customerId: customer.id } : undefined;
  const contexts = conversations.map(({ id, accountId, accountName, name }) => ({
    accountId,
    conversationId: id,
    label: `${accountName} · ${name}`,
  }));
  const quotes = documents.flatMap(({ id, accountId, conversationId, number, type, status }) =>
    conversationId && type === 'QUOTATION' && status !== 'void'
      ? [{ id, accountId, conversationId, label: number }]
      : [],
  );
  const quoted = quotedAmounts.map(
    ({ currency, amount }) => `${currency} ${amount === null ? '—' : formatGrouped(amount, 2)}`,
  );
  const facts: [string, ReactNode][] = [
    ['公司', <LatinText key="company" text={customer.company || '—'} />],
    ['号码', <LatinText key="phone" text={customer.phone} />],
    ['来源', origins[profile.source] ?? '待确认'],
    ['会话', <Conversations key="conversations" profile={profile} onOpen={onConversation} />],
    ['客户阶段', customer.stage],
    ['已报价金额', <LatinText key="quoted" text={quoted.join(' · ') || '—'} />],
    ['累计成交', scope ? <SalesSummary key="sales" {...scope} /> : missingScope(accounts.isError)],
  ];
  const [newest] = conversations;
  return (
    <>
      <div className="row wrap">
        <Button
          kind="primary"
          busy={isOpening}
          onClick={() => (newest ? onConversation(newest.id) : onFirstConversation())}
        >
          {!isOpening && <MessageSquare />}
          打开会话
        </Button>
        <Button onClick={onQuote}>新建报价</Button>
        <Button onClick={() => setIsNoting(true)}>补录跟进</Button>
      </div>
      <Facts facts={facts} />
      <CustomerNoteEditor key={`note ${customer.id}`} contacts={profile.contacts} />
      {scope && (
        <>
          <SalesRecords key={customer.id} {...scope} contexts={contexts} quotes={quotes} />
          <CustomerRequirements
            {...scope}
            contexts={contexts}
            onSource={(_, conversationId, messageId) => onConversation(conversationId, messageId)}
          />
        </>
      )}
      <CustomerTimeline customerId={customer.id} onConversation={onConversation} />
      {isNoting && <FollowUpEntryForm profile={profile} onClose={() => setIsNoting(false)} />}
    </>
  );
}

function missingScope(isFailed: boolean): string {
  return isFailed ? '身份加载失败' : '等待确认账号身份';
}

interface ConversationsProps {
  profile: CustomerProfile;
  onOpen: (conversationId: string) => void;
}

function Conversations({ profile, onOpen }: ConversationsProps) {
  const { conversations, customer } = profile;
  const count = new Set(conversations.map(({ accountId }) => accountId)).size;
  return (
    <div className="stack" data-gap="tight">
      <span className="soft">
        {count > 0
          ? `该客户在 ${count} 个账号下有过对话`
          : `已关联 ${customer.accountIds.length} 个账号，尚未开始对话`}
      </span>
      {conversations.map(({ id, accountName, name, hidden, lastAt }) => {
        const facts = [
          accountName,
          name,
          hidden && '已移出聊天列表',
          lastAt && formatShanghaiDateTime(lastAt),
        ];
        return (
          <span key={id}>
            <TextButton onClick={() => onOpen(id)}>
              <LatinText text={facts.filter(Boolean).join(' · ')} />
            </TextButton>
          </span>
        );
      })}
    </div>
  );
}
