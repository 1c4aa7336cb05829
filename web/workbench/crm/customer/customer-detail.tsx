import { MessageSquare } from 'lucide-react';
import { type ReactNode, useRef, useState } from 'react';
import type { SalesProgress } from '../../../../shared/crm/crm-overview.ts';
import type { CustomerProfile } from '../../../../shared/crm/customer-profile.ts';
import { customerSalesOwnerScope } from '../../../../shared/crm/sales-records.ts';
import { useAccounts } from '../../../api/queries.ts';
import { formatShanghaiDateTime } from '../../../format/dates.ts';
import { moneyText } from '../../../format/money.ts';
import { Button, TextButton } from '../../../ui/button.tsx';
import { Card, Facts } from '../../../ui/card.tsx';
import { LatinText } from '../../../ui/latin-text.tsx';
import { leadTo } from '../../../ui/lead-to.ts';
import { Metric, Metrics } from '../../../ui/metrics.tsx';
import { stageSources } from '../stage-source.ts';
import { CustomerDocuments } from './customer-documents.tsx';
import { CustomerNoteEditor } from './customer-note-editor.tsx';
import { CustomerRequirements } from './customer-requirements.tsx';
import { CustomerTimeline } from './customer-timeline.tsx';
import { FollowUpEntryForm } from './follow-up-entry-form.tsx';
import { isStep, NextStepForm } from './next-step-form.tsx';
import { SalesRecords } from './sales-records.tsx';
import { SalesSummary } from './sales-summary.tsx';
import { StageSuggestion } from './stage-suggestion.tsx';

/** The chat with a customer by one contact; absent while nobody has written to them there. */
export interface CustomerChat {
  conversationId: string | undefined;
  contactId: string;
}

interface CustomerDetailProps {
  profile: CustomerProfile;
  /** Leads to them at once. */
  isForRequirements: boolean;
  isOpening: boolean;
  onOpen: (chat: CustomerChat, messageId?: string) => void;
  onQuote: (chat: CustomerChat) => void;
  onDocument: (documentId: string) => void;
}

const origins: Record<string, string> = {
  chat: '聊天',
  manual: '手工',
  import: '导入',
  history_sync: '导入 · 历史同步',
};

export function CustomerDetail(props: CustomerDetailProps) {
  const { profile, isOpening, onOpen, onQuote, onDocument } = props;
  const { customer, contacts, conversations, documents, aiSuggestion } = profile;
  const accounts = useAccounts();
  const [shown, setShown] = useState<'follow-up' | 'documents'>();
  const [contactId, setContactId] = useState(() => firstContact(profile));
  const [stage, setStage] = useState<string>();
  const nextStep = useRef<HTMLInputElement>(null);
  const contact = contacts.find(({ id }) => id === contactId) ?? contacts[0];
  // With a corrected number, the chosen one is another customer by now.
  if (contact && contact.id !== contactId) choose(contact.id);
  const isPresent = ({ id }: CustomerProfile['conversations'][number]) =>
    customer.conversationIds.includes(id);
  const chat = {
    conversationId: conversations.find((one) => one.contactId === contactId && isPresent(one))?.id,
    contactId,
  };
  const onConversation = (conversationId: string, messageId?: string) =>
    onOpen({ conversationId, contactId }, messageId);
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
  const facts: [string, ReactNode][] = [
    ['公司', <LatinText key="company" text={customer.company || '—'} />],
    ['号码', <LatinText key="phone" text={customer.phone} />],
    ['国家', profile.country ?? '待确认'],
    ['来源', origins[profile.source] ?? '待确认'],
    ['会话', <Conversations key="conversations" profile={profile} onOpen={onConversation} />],
  ];

  function choose(id: string) {
    setContactId(id);
    setStage(undefined);
  }

  return (
    <>
      <div className="row wrap">
        <Button kind="primary" busy={isOpening} onClick={() => onOpen(chat)}>
          {!isOpening && <MessageSquare />}
          打开会话
        </Button>
        <Button onClick={() => onQuote(chat)}>新建报价</Button>
        <Button onClick={() => setShown('documents')}>查看全部单据</Button>
        <Button onClick={() => leadTo(nextStep.current)}>设置跟进</Button>
        <Button onClick={() => setShown('follow-up')}>补录跟进</Button>
      </div>
      <Facts facts={facts} />
      <div className="stack">
        <Card>
          <Metrics>
            <Metric title="客户阶段">
              <p className="title">{customer.stage}</p>
              <p className="note">{sourceOf(customer.salesProgress)}</p>
            </Metric>
            <Metric title="已报价金额">
              <QuotedAmounts profile={profile} />
            </Metric>
            <Metric title="累计成交">
              {scope ? <SalesSummary {...scope} /> : <p>{missingScope(accounts.isError)}</p>}
            </Metric>
          </Metrics>
        </Card>
        <p className="note">汇总该客户可见账号下的联系人阶段{contact && ` · ${contactStage(contact)}`}</p>
      </div>
      <div className="stack">
        {contact && (
          <NextStepForm
            key={contactId}
            profile={profile}
            contact={contact}
            stage={stage}
            onStage={setStage}
            nextStepRef={nextStep}
          />
        )}
        {aiSuggestion && (
          <StageSuggestion
            suggestion={aiSuggestion}
            profile={profile}
            onAdopted={() => setStage(undefined)}
          />
        )}
      </div>
      {contact && <CustomerNoteEditor contacts={contacts} contact={contact} onContact={choose} />}
      {scope && (
        <>
          <SalesRecords {...scope} contexts={contexts} quotes={quotes} />
          <CustomerRequirements
            {...scope}
            isSought={props.isForRequirements}
            contexts={contexts}
            onSource={(_, conversationId, messageId) => onConversation(conversationId, messageId)}
          />
        </>
      )}
      <CustomerTimeline customerId={customer.id} onConversation={onConversation} onDocument={onDocument} />
      {shown === 'follow-up' && (
        <FollowUpEntryForm profile={profile} contactId={contactId} onClose={() => setShown(undefined)} />
      )}
      {shown === 'documents' && (
        <CustomerDocuments
          documents={documents}
          onOpen={(id) => {
            setShown(undefined);
            onDocument(id);
          }}
          onClose={() => setShown(undefined)}
        />
      )}
    </>
  );
}

/** The one whose chat has something to do, else the one of the newest chat. */
function firstContact({ customer, contacts, conversations }: CustomerProfile): string {
  const busy = customer.work.find(isStep)?.conversationId;
  const conversation = conversations.find(({ id }) => id === busy) ?? conversations[0];
  return conversation?.contactId ?? contacts[0]?.id ?? '';
}

function sourceOf({ confirmed, source }: SalesProgress): string {
  return `${confirmed ? '人工确认' : '待人工确认'} · ${stageSources[source]}`;
}

function contactStage({
  accountName,
  salesProgress,
  interaction,
}: CustomerProfile['contacts'][number]): string {
  const stage = salesProgress.stage ?? salesProgress.rawValue ?? '未标注';
  const silence = `${interaction.label} · 历史覆盖未知，不判定沉默天数`;
  return `所选联系人阶段 · ${accountName}：${stage}（${sourceOf(salesProgress)}） · ${silence}`;
}

function QuotedAmounts({ profile: { quotedAmounts } }: { profile: CustomerProfile }) {
  if (quotedAmounts.length === 0) return <p className="title">—</p>;
  return quotedAmounts.map(({ currency, amount }, index) => (
    <p key={currency} className={index === 0 ? 'title' : 'note'}>
      <LatinText text={moneyText(currency, amount)} />
    </p>
  ));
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
