import { keepPreviousData, useMutation, useQuery } from '@tanstack/react-query';
import { Plus } from 'lucide-react';
import { useState } from 'react';
import { normalizeSalesStage, salesStages } from '../../../../shared/conversations/sales-stage.ts';
import type { TimeRange } from '../../../../shared/crm/analytics.ts';
import {
  type CustomerRow as Customer,
  type CustomerPage,
  type CustomerView,
  customerViews,
} from '../../../../shared/crm/crm-customer.ts';
import { apiClient } from '../../../api/api-client.ts';
import { queries } from '../../../api/query-table.ts';
import { usePolling } from '../../../api/use-polling.ts';
import { formatShanghaiDateTime } from '../../../format/dates.ts';
import { useShell } from '../../../shell/shell-context.ts';
import { useOpenConversation } from '../../../shell/use-open-conversation.ts';
import { Button } from '../../../ui/button.tsx';
import { SearchField } from '../../../ui/field.tsx';
import { Table } from '../../../ui/lists/table.tsx';
import { AlertLine, StatusLine } from '../../../ui/notes.tsx';
import { Page, PageHead, Toolbar } from '../../../ui/page.tsx';
import { LoadError } from '../../../ui/placeholders.tsx';
import { Chip, Chips } from '../../../ui/segments.tsx';
import { Select } from '../../../ui/select.tsx';
import { useNowTicker } from '../../../ui/use-now-ticker.ts';
import { CustomerDetailDrawer } from '../customer/customer-detail-drawer.tsx';
import { CustomerRow } from './customer-row.tsx';
import { NewCustomerForm } from './new-customer-form.tsx';
import { useCustomerFilters } from './use-customer-filters.ts';

interface CustomerListProps {
  /** When the last contact was; null while the days that were chosen make no period. */
  range: TimeRange | null | undefined;
  accountId: string | undefined;
}

const columns: [title: string, width?: number][] = [
  ['客户名', 224],
  ['公司', 112],
  ['号码', 148],
  ['阶段', 104],
  ['最近沟通', 168],
  ['卡点', 108],
  ['下一步'],
  ['到期时间', 140],
];

/** Everybody that the owner does business with, one row for each phone number. */
export function CustomerList({ range, accountId }: CustomerListProps) {
  const { route, openCustomers } = useShell();
  const filters = useCustomerFilters(range, accountId);
  const { view, sort, stage, isCompact, page } = filters;
  const customers = useQuery({
    ...queries.crmCustomers(filters.query),
    refetchInterval: usePolling(60_000),
    retry: false,
    placeholderData: keepPreviousData,
  });
  const now = useNowTicker();
  const [isAdding, setIsAdding] = useState(false);
  const chat = useGoToChat(view);
  const { error } = customers;
  const data = range === null ? undefined : customers.data;
  return (
    <Page label="客户列表">
      <PageHead
        kicker="客户档案 · 按号码识别"
        title="客户"
        note="看清聊到了哪一步，接着处理下一件事。"
        actions={
          <Button kind="primary" onClick={() => setIsAdding(true)}>
            <Plus />
            新建客户
          </Button>
        }
      />
      <Toolbar>
        <SearchField
          label="搜索客户"
          placeholder="客户名、公司或号码"
          value={filters.search}
          onChange={filters.setSearch}
        />
        <Select
          form="filter"
          aria-label="客户阶段筛选"
          value={stage}
          onChange={({ target }) => filters.setStage(target.value)}
        >
          <option value="">全部阶段</option>
          {stageOptions(data?.items ?? [], stage).map((option) => (
            <option key={option}>{option}</option>
          ))}
        </Select>
        <Select
          form="filter"
          aria-label="客户排序"
          value={sort}
          onChange={({ target }) => filters.setSort(target.value as typeof sort)}
        >
          <option value="recent">最近沟通</option>
          <option value="due">到期时间 · 最早优先</option>
        </Select>
        <Button aria-pressed={isCompact} onClick={filters.toggleCompact}>
          {isCompact ? '展开详情列' : '紧凑视图'}
        </Button>
        <span className="note push">{caption({ data, view, sort, range })}</span>
      </Toolbar>
      <Chips label="常用客户视图">
        {Object.entries(customerViews).map(([id, label]) => (
          <Chip key={id} aria-pressed={id === view} onClick={() => filters.chooseView(id as CustomerView)}>
            {label}
          </Chip>
        ))}
      </Chips>
      {chat.error && <AlertLine>{chat.error.message}</AlertLine>}
      {range === null && <AlertLine>请选择有效的期间，或关闭“按期间活动筛选”查看全部时间客户。</AlertLine>}
      {range !== null && error && (
        <LoadError
          message={error.message}
          retryLabel="加载失败 · 重试"
          busy={customers.isFetching}
          onRetry={customers.refetch}
        />
      )}
      {range !== null && !error && !data && <StatusLine busy>正在读取客户…</StatusLine>}
      {data && !error && (
        <Table
          wide
          dense={isCompact}
          aria-label="客户"
          aria-busy={customers.isPlaceholderData}
          style={{ minWidth: 1136, tableLayout: 'fixed' }}
        >
          <thead>
            <tr>
              {columns.map(([title, width]) => (
                <th key={title} style={{ width }}>
                  {title}
                </th>
              ))}
            </tr>
          </thead>
          <tbody>
            {data.items.map((customer) => (
              <CustomerRow
                key={customer.id}
                customer={customer}
                view={view}
                now={now}
                isCompact={isCompact}
                isChosen={customer.id === route.customerId}
                isOpening={chat.isPending}
                onChoose={() => openCustomers('list', customer.id)}
                onChat={() => chat.mutate(customer)}
              />
            ))}
            {data.items.length === 0 && (
              <tr>
                <td colSpan={columns.length}>
                  {view === 'waiting' ? '暂无等我回复的客户' : '还没有跟进记录'}
                </td>
              </tr>
            )}
          </tbody>
        </Table>
      )}
      {data && (
        <footer className="row">
          <span className="note">更新于 {formatShanghaiDateTime(data.updatedAt)}</span>
          <Pages data={data} page={page} onPage={filters.setPage} />
        </footer>
      )}
      {route.customerId && (
        <CustomerDetailDrawer
          key={route.customerId}
          customerId={route.customerId}
          onClose={() => {
            // Whoever opened a chat from there has left this page already.
            if (new URL(location.href).searchParams.has('customerId')) openCustomers('list');
          }}
        />
      )}
      {isAdding && (
        <NewCustomerForm
          accountId={accountId}
          onClose={() => setIsAdding(false)}
          onCreated={(id) => {
            setIsAdding(false);
            openCustomers('list', id);
          }}
        />
      )}
    </Page>
  );
}

/** In the view of those who wait, it opens the chat in which they wrote last. */
function useGoToChat(view: CustomerView) {
  const openConversation = useOpenConversation();
  return useMutation({
    async mutationFn({ waitingConversations, conversationIds, contactIds }: Customer) {
      if (view === 'waiting') {
        const waiting = waitingConversations.find(({ conversationId }) => conversationId !== null);
        if (!waiting?.conversationId) throw new Error('待回复消息尚未关联会话，请查看客户详情');
        return openConversation(waiting.conversationId);
      }
      const [contactId = ''] = contactIds;
      const id = conversationIds[0] ?? (await apiClient.createContactConversation(contactId)).id;
      return openConversation(id);
    },
  });
}

/** The usual ones, then older words for a stage that stand on this page. The chosen one stays to be seen. */
function stageOptions(items: readonly Customer[], chosen: string): string[] {
  const isSilence = (stage: string) => stage === '沉默' || stage === 'silent';
  const others = items
    .map(({ stage }) => stage)
    .filter((stage) => normalizeSalesStage(stage) === null && !isSilence(stage));
  const options = new Set([...salesStages, '售后', '其他', '未标注', ...others, chosen]);
  options.delete('');
  return [...options];
}

interface CaptionNeeds {
  data: CustomerPage | undefined;
  view: CustomerView;
  sort: 'recent' | 'due';
  range: TimeRange | null | undefined;
}

/** How many there are, and why in this order. */
function caption({ data, view, sort, range }: CaptionNeeds): string {
  const isWaiting = view === 'waiting';
  const ofWork = view === 'today' || view === 'overdue';
  const order = isWaiting ? '按最近待回复客户消息倒序' : sort === 'recent' && '按最近沟通时间倒序';
  const period = range ? '期间最近沟通；无沟通按首次出现' : range === null ? '期间无效' : '全部时间';
  return [
    sort === 'due' && '按行动到期时间升序',
    data && `共 ${data.total} 位客户`,
    data && ofWork ? `${data.matchingWorkCount} 项待处理，与总览使用同一集合` : (isWaiting || !data) && order,
    period,
    'Asia/Shanghai',
  ]
    .filter(Boolean)
    .join(' · ');
}

interface PagesProps {
  data: CustomerPage;
  page: number;
  onPage: (page: number) => void;
}

function Pages({ data: { total, pageSize }, page, onPage }: PagesProps) {
  if (total === 0) return null;
  return (
    <nav className="row push" aria-label="分页">
      <span className="note">
        第 {page} / {Math.ceil(total / pageSize)} 页
      </span>
      <Button size="small" disabled={page === 1} onClick={() => onPage(page - 1)}>
        上一页
      </Button>
      <Button size="small" disabled={page * pageSize >= total} onClick={() => onPage(page + 1)}>
        下一页
      </Button>
    </nav>
  );
}
