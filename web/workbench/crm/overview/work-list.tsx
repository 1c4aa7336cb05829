import type { UseQueryResult } from '@tanstack/react-query';
import { useEffect } from 'react';
import {
  type CrmWorkItem,
  type CrmWorkPage,
  isSuggestion,
  type WorkTab,
} from '../../../../shared/crm/crm-overview.ts';
import { formatShanghaiTime, withShanghaiTimes } from '../../../format/dates.ts';
import { Button } from '../../../ui/button.tsx';
import { Card, CardBody } from '../../../ui/card.tsx';
import { LatinText } from '../../../ui/latin-text.tsx';
import { useRowsInSight } from '../../../ui/lists/use-rows-in-sight.ts';
import { LoadError, SkeletonList } from '../../../ui/placeholders.tsx';
import { Tabs } from '../../../ui/tabs.tsx';
import styles from './overview.module.css';

const tabs: { value: WorkTab; label: string }[] = [
  { value: 'all', label: '全部' },
  { value: 'overdue', label: '逾期' },
  { value: 'today', label: '今天' },
  { value: 'week', label: '本周计划' },
  { value: 'quotes', label: '报价待答复' },
  { value: 'unplanned', label: '未设下次行动' },
];

interface WorkActions {
  /** One of them runs, and nothing else can be done meanwhile. */
  isCompleting: boolean;
  isOpening: boolean;
  onOpen: (row: CrmWorkItem) => void;
  onComplete: (row: CrmWorkItem) => void;
  onPlan: (row: CrmWorkItem) => void;
}

interface WorkListProps extends WorkActions {
  query: UseQueryResult<CrmWorkPage>;
  tab: WorkTab;
  onTab: (tab: WorkTab) => void;
  /** The user has come to rows that were not read yet. */
  onRowsWanted: (count: number) => void;
  now: number;
}

/** All that is to do for customers, the most urgent first. */
export function WorkList({ query, tab, onTab, onRowsWanted, now, ...actions }: WorkListProps) {
  const { data, error, isFetching, refetch } = query;
  const { rows = [], total = 0 } = data ?? {};
  const inSight = useRowsInSight({ count: total, height: 74 });
  const last = (inSight.indexes.at(-1) ?? -1) + 1;
  useEffect(() => {
    if (last > rows.length && !query.isPlaceholderData) onRowsWanted(last);
  });
  return (
    <Card>
      <Tabs label="待处理筛选" place="card" value={tab} onChange={onTab} tabs={tabs}>
        {!data && !error && <SkeletonList />}
        {!data && error && (
          <CardBody>
            <LoadError
              message={error.message}
              retryLabel="加载失败 · 重试"
              busy={isFetching}
              onRetry={refetch}
            />
          </CardBody>
        )}
        {data && total === 0 && (
          <CardBody>
            <p className="soft">这里暂时没有要处理的事</p>
          </CardBody>
        )}
        <ul
          ref={inSight.listRef}
          aria-label="要处理的事"
          style={{ paddingTop: inSight.before, paddingBottom: inSight.after }}
        >
          {inSight.indexes.map((index) => {
            const row = rows[index];
            return (
              row && (
                <li key={row.id} ref={inSight.measure} data-index={index} className={styles.work}>
                  <WorkRow row={row} now={now} {...actions} />
                </li>
              )
            );
          })}
        </ul>
      </Tabs>
    </Card>
  );
}

interface WorkRowProps extends WorkActions {
  row: CrmWorkItem;
  now: number;
}

function WorkRow({ row, now, isCompleting, isOpening, onOpen, onComplete, onPlan }: WorkRowProps) {
  const { kind, name, phone, stage, nextAction, blocker, accounts, lastAt, dueAt, evidence } = row;
  const isSuggested = isSuggestion(row);
  const isOverdue = dueAt !== null && Date.parse(dueAt) < now && !isSuggested;
  const isTask = kind !== 'quote' && kind !== 'unplanned';
  const facts = `卡点 ${blocker} · ${accounts} · 最近沟通 ${formatShanghaiTime(lastAt)}`;
  const reason = withShanghaiTimes(evidence);
  return (
    <>
      <div>
        <p className="strong clip" title={name}>
          <LatinText text={name} />
        </p>
        <p className="note clip">
          <LatinText text={`${phone} · ${stage}`} />
        </p>
      </div>
      <div>
        <p className="clip" title={nextAction}>
          <LatinText text={nextAction || '—'} />
        </p>
        <p className="note clip" title={facts}>
          <LatinText text={facts} />
        </p>
      </div>
      <p className={isOverdue ? 'note text-bad' : 'note'}>
        {dueAt ? `${isSuggested ? '建议' : '到期'} ${formatShanghaiTime(dueAt)}` : '未设时间'}
      </p>
      <div className="row">
        <Button size="small" disabled={isOpening} onClick={() => onOpen(row)}>
          打开会话
        </Button>
        {isTask && (
          <Button size="small" kind="plain" disabled={isCompleting} onClick={() => onComplete(row)}>
            完成
          </Button>
        )}
        <Button size="small" kind="plain" onClick={() => onPlan(row)}>
          {isTask ? '改期' : '设下一步'}
        </Button>
      </div>
      <p className={`${styles.reason} note`}>
        <LatinText text={reason} />
      </p>
    </>
  );
}
