/*
 * Draws the figures of the overview as cards and turns presses into the content of a drill-down,
 * which goes up through `onOpen`. The activity and current cards both wrap one common card that
 * picks between error, obstacle, spinner and figure. Nothing is fetched here except when a retry
 * is pressed; the queries come in from the page. An activity card opens its details, the previous
 * period and the sources from the same figure, overriding only what differs.
 */
import type { UseQueryResult } from '@tanstack/react-query';
import type { ReactNode } from 'react';
import {
  type ActivityFigures,
  type ActivityMetric,
  type CurrentFigure,
  type CurrentMetric,
  metricLabels,
} from '../../../../shared/crm/crm-overview.ts';
import type { Figure } from '../../../api/routes/customers.ts';
import { TextButton } from '../../../ui/button.tsx';
import { Metric } from '../../../ui/metrics.tsx';
import { LoadError, Spinner } from '../../../ui/placeholders.tsx';
import { rangeText } from '../overview-filter.ts';
import type { DrillDownContent } from './drill-down.tsx';
import styles from './overview.module.css';

/**
 * One formatter shared by the cards, as building one is costly. It groups digits: 12345 becomes
 * 12,345.
 */
const counted = new Intl.NumberFormat('zh-CN');

interface OverviewMetricCardProps {
  metric: ActivityMetric | CurrentMetric;
  /**
   * Only the count is asked for, so the queries of both kinds of figure fit.
   */
  query: Pick<UseQueryResult<{ count: number }>, 'data' | 'error' | 'isFetching' | 'refetch'>;
  /** Without it the figure leads nowhere. */
  onDetails?: (() => void) | undefined;
  /** Beside the figure. */
  change?: string | undefined;
  /** Said in place of a figure that nothing was asked for. */
  obstacle?: string | undefined;
  /** Something is wrong as long as it is not 0. */
  isBad?: boolean;
  /** Lines under the figure. */
  children?: ReactNode;
}

/** A figure that opens the list behind it. */
export function OverviewMetricCard({
  metric,
  query,
  onDetails,
  change,
  obstacle,
  isBad,
  children,
}: OverviewMetricCardProps) {
  // Data goes before the error: when a later poll fails, the last figure stays and no error is
  // shown.
  const { data, error, isFetching, refetch } = query;
  const label = metricLabels[metric];
  // Tests the answer, not the count, so a count of 0 is drawn as a figure. `isBad` colours it only
  // above 0.
  const figure = data && (
    <span className={isBad && data.count > 0 ? `${styles.figure} text-bad` : styles.figure}>
      {counted.format(data.count)}
    </span>
  );
  return (
    <Metric title={label}>
      {!data && error && (
        <LoadError message={error.message} retryLabel="加载失败 · 重试" busy={isFetching} onRetry={refetch} />
      )}
      {obstacle && <p className="note">{obstacle}</p>}
      {!data && !error && !obstacle && (
        <p className={styles.figure}>
          <Spinner />
        </p>
      )}
      {data && (
        <>
          <p className="row">
            {onDetails ? (
              <button
                type="button"
                title="查看明细"
                aria-label={`${label} ${data.count}`}
                onClick={onDetails}
              >
                {figure}
              </button>
            ) : (
              figure
            )}
            {change && <span className="note">{change}</span>}
          </p>
          {children}
        </>
      )}
    </Metric>
  );
}

/**
 * An entry here also decides whether a card can be opened. `repliedCustomers` has none, so its
 * figure and previous count are plain text and a note on the definition replaces the link to the
 * details.
 */
const explanations: Partial<Record<ActivityMetric, string>> = {
  newCustomers: '按首次出现时间统计；导入、历史同步单列，不计新线索。',
  followedCustomers: '只统计成功发送或人工跟进事件；同号跨账号只计一位客户。',
  quotedCustomers: '只统计期间内首次确认发送报价的客户；修订与重发不重复计。',
};

/**
 * The member of `Figure` that has a period, which lets `isPrevious` and `sources` be overridden
 * with their types checked.
 */
type ActivityFigure = Extract<Figure, { period: unknown }>;

interface ActivityCardProps {
  /** What it counts, and when. */
  figure: ActivityFigure | undefined;
  metric: ActivityMetric;
  query: UseQueryResult<ActivityFigures>;
  onOpen: (content: DrillDownContent) => void;
}

/** What happened in the period, beside the period before it. */
export function ActivityCard({ figure, metric, query, onOpen }: ActivityCardProps) {
  const { data } = query;
  const label = metricLabels[metric];
  const explanation = explanations[metric];
  // `some` is spread last and so wins over the card's own figure: `{ isPrevious: true }` keeps
  // metric, days and account and moves only the period. Without a figure nothing opens.
  const open = (title: string, text: string, some: Partial<ActivityFigure> = {}) =>
    figure && onOpen({ title, explanation: text, figure: { ...figure, ...some }, unit: '位客户' });
  // Undefined until there is an answer, and for a metric without an explanation; the common card
  // then shows no button.
  const openDetails = explanation && data ? () => open(label, explanation) : undefined;
  // Comes from the answer itself, so it names the days the server compared with. `rangeText` takes
  // a millisecond off the end, so a range that ends at midnight on Monday reads as up to Sunday.
  const range = data ? rangeText(data.previousRange) : '';
  const previous = data && `上期 ${counted.format(data.previous)}`;
  return (
    <OverviewMetricCard
      metric={metric}
      query={query}
      onDetails={openDetails}
      change={data && changeText(data.change)}
      obstacle={figure ? undefined : '请选择有效日期'}
    >
      <p className="note">
        {explanation && data ? (
          <TextButton
            onClick={() => open(`上期 · ${label}`, `${range} · 口径与本期一致。`, { isPrevious: true })}
          >
            {previous}
          </TextButton>
        ) : (
          previous
        )}{' '}
        <span className="no-wrap">· {shortRange(range)}</span>
      </p>
      {data?.sources && <Sources sources={data.sources} onOpen={open} />}
      <p className="note">
        {openDetails ? (
          <TextButton onClick={openDetails}>查看明细</TextButton>
        ) : (
          <span title="期间内收到客户消息的去重客户数；不代表跟进后回复率，暂不提供下钻。">口径说明</span>
        )}
      </p>
    </OverviewMetricCard>
  );
}

/**
 * `change` is a percentage already. The arrow carries the sign, hence the absolute value: -12.34
 * gives ↓ 12.3%, 0 gives ↑ 0.0%, and null, where there is no percentage, gives a dash.
 */
function changeText(change: number | null): string {
  return change === null ? '—' : `${change >= 0 ? '↑' : '↓'} ${Math.abs(change).toFixed(1)}%`;
}

/** Without the years. */
const shortRange = (range: string) => range.replace(/\d{4}-/g, '');

interface SourcesProps {
  sources: NonNullable<ActivityFigures['sources']>;
  onOpen: (title: string, explanation: string, some: { sources: (string | null)[] }) => void;
}

/** Where the new customers came from. */
function Sources({ sources, onOpen }: SourcesProps) {
  // Each group pairs a count with the sources its list is narrowed to; new leads join two of them.
  // An undefined count hides its group. `|| undefined` does that for 0 unknown customers, whereas
  // 0 imported ones still show. `[null]` asks for customers without a source.
  const groups: [label: string, count: number | undefined, sources: (string | null)[]][] = [
    ['新线索', sources.leads, ['chat', 'manual']],
    ['导入', sources.imported, ['import']],
    ['历史同步', sources.history, ['history_sync']],
    ['来源待补', sources.unknown || undefined, [null]],
  ];
  return (
    <p className="note row wrap">
      {groups.map(
        ([label, count, from]) =>
          count !== undefined && (
            <TextButton
              key={label}
              onClick={() =>
                onOpen('新增客户 · 来源明细', '按首次出现时间统计，来源为导入、历史同步的单列。', {
                  sources: from,
                })
              }
            >
              {label} {counted.format(count)}
            </TextButton>
          ),
      )}
    </p>
  );
}

interface CurrentCardProps {
  metric: CurrentMetric;
  accountId: string | undefined;
  query: UseQueryResult<CurrentFigure>;
  onOpen: (content: DrillDownContent) => void;
}

/** What stands open now, whatever the period is. */
export function CurrentCard({ metric, accountId, query, onOpen }: CurrentCardProps) {
  // Tasks and customers differ in explanation, unit and colour: waiting customers are never marked
  // as bad, overdue tasks are from the first one on.
  const isTasks = metric === 'overdueIncompleteTasks';
  const open = () =>
    onOpen({
      title: metricLabels[metric],
      explanation: isTasks
        ? '截至现在尚未完成且已到期的任务；每行对应一项任务。'
        : '最新有效沟通来自客户的去重客户；不把导入记录当实时待回复。',
      figure: { metric, accountId },
      unit: isTasks ? '项' : '位客户',
    });
  return (
    <OverviewMetricCard metric={metric} query={query} onDetails={open} isBad={isTasks}>
      <p className="note">截至现在</p>
      <p className="note">
        <TextButton onClick={open}>查看明细</TextButton>
      </p>
    </OverviewMetricCard>
  );
}
