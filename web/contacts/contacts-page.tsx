import { useMutation, useQuery } from '@tanstack/react-query';
import { BookUser, RefreshCw, X } from 'lucide-react';
import { useDeferredValue, useEffect, useMemo, useRef, useState } from 'react';
import type { ContactOrder } from '../../shared/contacts/contact-list.ts';
import { missingCustomer } from '../../shared/data-health/customer-gaps.ts';
import type { Account, Contact } from '../../shared/types.ts';
import { AccountStatusBadge } from '../accounts/account-status-badge.tsx';
import { apiClient } from '../api/api-client.ts';
import { useAccounts } from '../api/queries.ts';
import { queries } from '../api/query-table.ts';
import { refreshCustomerWork } from '../api/refresh.ts';
import { AppLink } from '../shell/app-link.tsx';
import { useShell } from '../shell/shell-context.ts';
import { Button, IconButton, TextButton } from '../ui/button.tsx';
import { SearchField } from '../ui/field.tsx';
import { Fold } from '../ui/fold.tsx';
import { AlertLine, StatusLine } from '../ui/notes.tsx';
import { Page, PageAnswer, PageHead, Toolbar } from '../ui/page.tsx';
import { EmptyState, LoadError, SkeletonList } from '../ui/placeholders.tsx';
import { Select } from '../ui/select.tsx';
import { type ContactSource, contactSources, filterContacts } from './contact-filters.ts';
import { ContactList } from './contact-list.tsx';
import { ContactTools } from './contact-tools.tsx';
import { type Feedback, useFeedback } from './use-feedback.ts';

const noContacts: Contact[] = [];

interface ContactsPageProps {
  /** Shows only who lacks a phone or a company, whatever their account. */
  healthCustomers?: boolean;
  onClearHealth?: () => void;
}

/** The contacts of an account: found, chatted with, and kept in order. */
export function ContactsPage({ healthCustomers = false, onClearHealth }: ContactsPageProps) {
  const { selectedAccountId, selectAccount } = useShell();
  const accounts = useAccounts();
  const account = accounts.data?.find(({ id }) => id === selectedAccountId);
  const top = useRef<HTMLDivElement>(null);
  const feedback = useFeedback();
  const [search, setSearch] = useState('');
  const [source, setSource] = useState<ContactSource>(healthCustomers ? 'all' : 'whatsapp');
  const [order, setOrder] = useState<ContactOrder>('name');
  const [isManaging, setIsManaging] = useState(false);

  const [wasHealth, setWasHealth] = useState(healthCustomers);
  if (healthCustomers !== wasHealth) {
    setWasHealth(healthCustomers);
    setSource(healthCustomers ? 'all' : 'whatsapp');
    if (healthCustomers) setSearch('');
  }
  useEffect(() => {
    if (healthCustomers) top.current?.scrollIntoView({ block: 'start' });
  }, [healthCustomers]);

  const listOf = healthCustomers ? 'all' : selectedAccountId;
  const contacts = useQuery(queries.contacts(listOf));
  const all = contacts.data ?? noContacts;
  // With thousands of contacts the list may come a moment after the letter.
  const text = useDeferredValue(search);
  const listed = useMemo(() => {
    const candidates = healthCustomers ? all.filter((one) => missingCustomer(one).length > 0) : all;
    return filterContacts(candidates, { search: text, source, order });
  }, [all, text, source, order, healthCustomers]);

  return (
    <Page label="通讯录" inside={healthCustomers}>
      <div ref={top}>
        {healthCustomers && (
          <p className="row">
            只看缺电话 / 公司名的客户（全部账号）· {listed.length} 位
            <TextButton onClick={onClearHealth}>清除筛选</TextButton>
          </p>
        )}
        <PageHead
          title="通讯录"
          note="当前账号的 WhatsApp 联系人，选择一位开始聊天。"
          actions={
            <>
              <Select
                form="filter"
                aria-label="通讯录账号"
                value={selectedAccountId ?? ''}
                onChange={(event) => selectAccount(event.target.value)}
              >
                {!selectedAccountId && <option value="">选择账号</option>}
                {accounts.data?.map(({ id, name }) => (
                  <option key={id} value={id}>
                    {name}
                  </option>
                ))}
              </Select>
              <RefreshButton account={account} feedback={feedback} />
            </>
          }
        />
      </div>
      <ConnectionLine account={account} />
      <FeedbackLines feedback={feedback} />
      {accounts.error && (
        <LoadError
          message={`账号读取失败：${accounts.error.message}`}
          retryLabel="重试读取账号"
          onRetry={accounts.refetch}
        />
      )}
      <Fold
        title="更多管理"
        summary="手动添加 · 从 CRM 导入 · 自动建档"
        open={isManaging}
        onToggle={setIsManaging}
      >
        {isManaging && (
          <ContactTools
            accounts={accounts.data ?? []}
            accountId={selectedAccountId}
            contacts={all}
            feedback={feedback}
            onAdded={(contact, from) => {
              setSource(from);
              setSearch('');
              selectAccount(contact.accountId);
            }}
          />
        )}
      </Fold>
      <Toolbar>
        <SearchField
          label="搜索联系人"
          placeholder="搜索姓名、号码或本机备注"
          value={search}
          onChange={setSearch}
        />
        <Select
          form="filter"
          aria-label="筛选联系人来源"
          value={source}
          onChange={(event) => setSource(event.target.value as ContactSource)}
        >
          {Object.entries(contactSources).map(([value, label]) => (
            <option key={value} value={value}>
              {label}
            </option>
          ))}
        </Select>
        <Select
          form="filter"
          aria-label="联系人排序"
          value={order}
          onChange={(event) => setOrder(event.target.value as ContactOrder)}
        >
          <option value="name">姓名 A-Z</option>
          <option value="recent">最近新增</option>
        </Select>
        {!contacts.error && (
          <span className="note push">
            {listed.length} 位联系人{healthCustomers && ' · 全部账号'}
          </span>
        )}
      </Toolbar>
      {contacts.error && (
        <LoadError
          message={`联系人读取失败：${contacts.error.message}${contacts.data ? '。以下保留上次已读取的名单。' : ''}`}
          retryLabel="重试读取联系人"
          busy={contacts.isFetching}
          onRetry={contacts.refetch}
        />
      )}
      {!listOf && (
        <EmptyState
          icon={<BookUser size={24} />}
          title="先选择 WhatsApp 账号"
          description="选择上方账号查看它的联系人。"
        />
      )}
      {contacts.isLoading && <SkeletonList rows={8} label="正在读取联系人" />}
      {listed.length > 0 && (
        <ContactList contacts={listed} showsMissing={healthCustomers} feedback={feedback} />
      )}
      {contacts.isSuccess && listed.length === 0 && (
        <EmptyState icon={<BookUser size={24} />} {...emptyWords(search, source, account)} />
      )}
    </Page>
  );
}

/** Asks the channel for its contacts once more. */
function RefreshButton({ account, feedback }: { account: Account | undefined; feedback: Feedback }) {
  const refresh = useMutation({
    mutationFn: apiClient.syncContacts,
    onSuccess({ count, note }) {
      feedback.succeed(note ?? `本次刷新返回 ${count} 条；当前名单见下方，范围以当前通道下发的数据为准。`);
      refreshCustomerWork();
    },
    onError: feedback.fail,
  });
  return (
    <Button
      busy={refresh.isPending}
      disabled={account?.status !== 'connected'}
      onClick={() => account && refresh.mutate(account.id)}
    >
      {!refresh.isPending && <RefreshCw />}
      刷新联系人
    </Button>
  );
}

function ConnectionLine({ account }: { account: Account | undefined }) {
  const isConnected = account?.status === 'connected';
  return (
    <div className="row">
      {account && <AccountStatusBadge status={account.status} />}
      <StatusLine>{connectionWords(account)}</StatusLine>
      {!isConnected && <AppLink href="?view=accounts">账号与登录</AppLink>}
    </div>
  );
}

function connectionWords(account: Account | undefined): string {
  if (!account) return '选择 WhatsApp 账号后查看联系人。';
  const { status, provider } = account;
  if (status !== 'connected') {
    const state = status === 'degraded' ? 'WhatsApp 连接异常。' : 'WhatsApp 尚未连接。';
    return `${state}当前显示最近已读取的名单，连接 WhatsApp 后更新。`;
  }
  return provider === 'meta'
    ? '显示当前账号已互动的 WhatsApp 联系人。'
    : '显示当前账号已读取的名单，收到 WhatsApp 联系人更新后自动更新。';
}

function FeedbackLines({ feedback }: { feedback: Feedback }) {
  const { success, error, close } = feedback;
  if (!success && !error) return null;
  return (
    <PageAnswer>
      {success && (
        <div className="row">
          <StatusLine tone="good">{success}</StatusLine>
          <IconButton size="small" label="关闭" onClick={() => close('success')}>
            <X />
          </IconButton>
        </div>
      )}
      {error && (
        <div className="row">
          <AlertLine>{error}</AlertLine>
          <IconButton size="small" label="关闭" onClick={() => close('error')}>
            <X />
          </IconButton>
        </div>
      )}
    </PageAnswer>
  );
}

function emptyWords(search: string, source: ContactSource, account: Account | undefined) {
  if (search.trim()) {
    return { title: '没有匹配的联系人', description: '试试其他姓名、号码或本机备注。' };
  }
  const title = '暂无此来源的联系人';
  if (source !== 'whatsapp') return { title, description: '可在更多管理中添加或导入联系人。' };
  return {
    title,
    description:
      account?.status === 'connected'
        ? '账号在线，WhatsApp 暂未返回此来源的联系人。可刷新名单，或切换来源查看手动添加与导入的联系人。'
        : '当前尚未连接，连接后可更新此来源的联系人。也可切换来源查看本机已有名单。',
  };
}
