import { ArrowLeft } from 'lucide-react';
import { useState } from 'react';
import type { TimeRange } from '../../../../shared/crm/analytics.ts';
import type { OverviewPeriod } from '../../../../shared/crm/crm-overview.ts';
import { DomainError } from '../../../../shared/domain-error.ts';
import { useAccounts } from '../../../api/queries.ts';
import { useShell } from '../../../shell/shell-context.ts';
import { Button } from '../../../ui/button.tsx';
import { Check } from '../../../ui/check.tsx';
import { Input } from '../../../ui/field.tsx';
import { PageActions, PageViews } from '../../../ui/page-views.tsx';
import { Segments } from '../../../ui/segments.tsx';
import { Select } from '../../../ui/select.tsx';
import { useNowTicker } from '../../../ui/use-now-ticker.ts';
import { CrmOverview } from '../overview/crm-overview.tsx';
import {
  defaultOverviewFilter,
  type OverviewFilter,
  overviewFilterRange,
  rangeText,
} from '../overview-filter.ts';
import { CustomerList } from './customer-list.tsx';
import styles from './customers.module.css';

/** The page of customers: the figures and the list, above one period and one account. */
export function CrmWorkspace() {
  const { route, openCustomers, customerAccountId } = useShell();
  const now = useNowTicker(60_000);
  const [filter, setFilter] = useState(defaultOverviewFilter);
  const [isByPeriod, setIsByPeriod] = useState(false);
  const { range, refusal } = rangeOf(filter, now);
  const days = range ? rangeText(range) : refusal;
  return (
    <PageViews
      label="客户视图"
      value={route.customerTab}
      onChange={(tab) => openCustomers(tab)}
      views={[
        {
          value: 'overview',
          label: '总览',
          content: (
            <>
              <FilterBar filter={filter} onFilter={setFilter} days={days} />
              <CrmOverview
                period={filter.period}
                range={range}
                refusal={refusal}
                accountId={customerAccountId}
              />
            </>
          ),
        },
        {
          value: 'list',
          label: '客户列表',
          content: (
            <>
              <FilterBar filter={filter} onFilter={setFilter} days={isByPeriod ? days : '全部时间'}>
                <Check checked={isByPeriod} onChange={({ target }) => setIsByPeriod(target.checked)}>
                  按期间活动筛选
                </Check>
              </FilterBar>
              <CustomerList range={isByPeriod ? range : undefined} accountId={customerAccountId} />
            </>
          ),
        },
      ]}
    />
  );
}

function rangeOf(filter: OverviewFilter, now: number): { range: TimeRange | null; refusal: string } {
  try {
    return { range: overviewFilterRange(filter, now), refusal: '' };
  } catch (error) {
    if (error instanceof DomainError) return { range: null, refusal: error.message };
    throw error;
  }
}

const periods: { value: OverviewPeriod; label: string }[] = [
  { value: 'week', label: '本周' },
  { value: 'month', label: '本月' },
  { value: 'custom', label: '自定义' },
];

interface FilterBarProps {
  filter: OverviewFilter;
  onFilter: (filter: OverviewFilter) => void;
  /** Those that count, or why there are none. */
  days: string;
  children?: React.ReactNode;
}

function FilterBar({ filter, onFilter, days, children }: FilterBarProps) {
  const { customerAccountId, filterCustomers, openPage } = useShell();
  const { data: accounts = [] } = useAccounts();
  return (
    <PageActions>
      {children}
      <Segments
        label="统计区间"
        value={filter.period}
        onChange={(period) => onFilter({ ...filter, period })}
        options={periods}
      />
      {filter.period === 'custom' && (
        <span className={styles.days}>
          <Input
            type="date"
            aria-label="开始日期"
            value={filter.start}
            onChange={({ target }) => onFilter({ ...filter, start: target.value })}
          />
          至
          <Input
            type="date"
            aria-label="结束日期"
            value={filter.end}
            onChange={({ target }) => onFilter({ ...filter, end: target.value })}
          />
        </span>
      )}
      <span className="note" role="status">
        {days}
      </span>
      <Select
        form="filter"
        aria-label="客户共用账号筛选"
        value={customerAccountId ?? ''}
        onChange={({ target }) => filterCustomers(target.value || undefined)}
      >
        <option value="">全部账号</option>
        {accounts.map(({ id, name }) => (
          <option key={id} value={id}>
            {name}
          </option>
        ))}
      </Select>
      <Button onClick={() => openPage('chat')}>
        <ArrowLeft />
        返回会话
      </Button>
    </PageActions>
  );
}
