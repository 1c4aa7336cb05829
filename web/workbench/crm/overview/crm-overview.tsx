/*
 * Each figure, the work list, the stages and the trend are queries of their own, so one that fails
 * leaves the others standing. Pressing a figure, a week or a stage puts a description into
 * `opened`, which mounts the one drill-down. A row of the work list is either completed by the
 * mutation or put into `planned`, which mounts the form. A completed row leaves the cached pages
 * first, and only then is customer work refreshed. Period, range and account come from the caller;
 * the tab, the number of rows and the open windows are state of this page.
 */
import { keepPreviousData, type UseQueryResult, useMutation, useQuery } from '@tanstack/react-query';
import { RefreshCw, X } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { TimeRange } from '../../../../shared/crm/analytics.ts';
import {
  type ActivityMetric,
  activityMetrics,
  type CrmWorkItem,
  type CrmWorkPage,
  type CurrentMetric,
  currentMetrics,
  type OverviewPeriod,
  type WorkTab,
} from '../../../../shared/crm/crm-overview.ts';
import { latestFailure } from '../../../api/latest-failure.ts';
import { queryClient } from '../../../api/query-client.ts';
import { queries } from '../../../api/query-table.ts';
import { refreshCustomerWork } from '../../../api/refresh.ts';
import { withoutRecord } from '../../../api/told-records.ts';
import { usePolling } from '../../../api/use-polling.ts';
import { formatShanghaiTime } from '../../../format/dates.ts';
import { useShell } from '../../../shell/shell-context.ts';
import { Button, IconButton } from '../../../ui/button.tsx';
import { Card, CardBody } from '../../../ui/card.tsx';
import { Metrics } from '../../../ui/metrics.tsx';
import { AlertLine, StatusLine } from '../../../ui/notes.tsx';
import { Page, PageAnswer, PageHead } from '../../../ui/page.tsx';
import { LoadError, SkeletonList } from '../../../ui/placeholders.tsx';
import { useNowTicker } from '../../../ui/use-now-ticker.ts';
import { useTodayWork } from '../coach/today-work-context.ts';
import { TodayWorkPanel } from '../coach/today-work-panel.tsx';
import { useOpenCustomerChat } from '../use-open-customer-chat.ts';
import { Block } from './block.tsx';
import { DrillDown, type DrillDownContent } from './drill-down.tsx';
import { ActivityCard, CurrentCard } from './metric-card.tsx';
import { completeWork, NextActionForm } from './next-action-form.tsx';
import styles from './overview.module.css';
import { SalesExport } from './sales-export.tsx';
import { StageBars } from './stage-bars.tsx';
import { OverviewTrend, weekStart } from './trend-chart.tsx';
import { WorkList } from './work-list.tsx';

/** So many rows of the work list are read at a time. */
const WORK_ROWS = 50;

/**
 * `range` and `refusal` belong together: the refusal is shown only while `range` is null.
 */
interface CrmOverviewProps {
  period: OverviewPeriod;
  /** Null while the days that were chosen make no period. */
  range: TimeRange | null;
  /** Why they make none. */
  refusal: string;
  /** Of all accounts without one. */
  accountId: string | undefined;
}

/** What was done in a period, and what to do next. */
export function CrmOverview({ period, range, refusal, accountId }: CrmOverviewProps) {
  const { openPage, openCustomers } = useShell();
  const now = useNowTicker(60_000);
  // Undefined without a valid range. The activity cards then show their obstacle and the sales
  // export is disabled, while the current figures, stages, trend and work list go on, as they
  // depend on the account alone.
  const filter = range ? { period, ...range, accountId } : undefined;
  const { activity, current, stages, trend } = useOverview(filter, accountId);
  const [tab, setTab] = useState<WorkTab>('all');
  // Grows in whole steps of `WORK_ROWS`: 50 wanted rows ask for 50, 51 ask for 100, so small
  // movements of the list ask for nothing new. `keepPreviousData` leaves the former rows in place
  // while the longer list is read.
  const [wanted, setWanted] = useState(WORK_ROWS);
  const work = useQuery({
    ...queries.overviewWork({ accountId, tab, first: wanted }),
    refetchInterval: usePolling(60_000),
    retry: false,
    placeholderData: keepPreviousData,
  });
  const [opened, setOpened] = useState<DrillDownContent>();
  // Holds a copy of the row, because a completed one is gone from the list by the time its
  // follow-up is planned.
  const [planned, setPlanned] = useState<{ row: CrmWorkItem; isAfterCompletion: boolean }>();
  const chat = useOpenCustomerChat();
  const complete = useMutation({
    mutationFn: completeWork,
    // The promise is returned, so the mutation waits for the row to be taken out before
    // `onSettled` starts the refresh. The other way round, the cancelling in `takeOut` could stop
    // the very reads that the refresh began. `onSettled` runs after a failure too.
    onSuccess: (_, row) => takeOut(row),
    onSettled: refreshCustomerWork,
  });
  // The mutation keeps the row it was called with, and the notice takes its text from there.
  // `complete.reset` empties it, which is how the notice is closed.
  const completed = complete.isSuccess ? complete.variables : undefined;
  // Only the error of `chat` is held back while the drill-down is open; a failed completion still
  // shows on the page.
  const latest = latestFailure(complete, chat);
  // The window with the customers tells it itself.
  const failure = opened && latest === chat.error ? null : latest;
  // It speaks of a list that is no longer shown.
  useEffect(complete.reset, [accountId, range?.start, range?.end]);

  const all = [...Object.values(activity), ...Object.values(current), work, stages, trend];
  // `dataUpdatedAt` is 0 until a query has its first answer. `|| []` lets `flatMap` drop such
  // zeros, which would otherwise win the minimum below and show a time in 1970.
  const times = all.flatMap(({ dataUpdatedAt }) => dataUpdatedAt || []);
  // The oldest answer counts, so the heading never claims to be fresher than its stalest part:
  // with answers from 10:00 and 10:03 it says 10:00.
  const updatedAt =
    times.length > 0 ? formatShanghaiTime(new Date(Math.min(...times)).toISOString()) : '读取中';
  // Needs a loaded 0 from each activity figure. A figure that is loading or has failed gives
  // undefined, which is not 0, so the hint does not appear too early.
  const isQuiet = Object.values(activity).every(({ data }) => data?.count === 0);
  // Completes the words 对比上一 in the heading of the activity block, for example 上一周 for a week.
  const previous = { week: '周', month: '月', custom: '等长区间' }[period];
  return (
    <Page label="客户总览">
      <PageHead
        kicker="客户与跟进"
        title="总览"
        note="这段时间做了什么，接下来先处理什么。"
        actions={
          <>
            <span className="note">Asia/Shanghai · 数据更新 {updatedAt}</span>
            <IconButton label="刷新总览" onClick={refreshCustomerWork}>
              <RefreshCw />
            </IconButton>
            <Button onClick={() => openCustomers('list')}>客户列表</Button>
          </>
        }
      />
      {(completed || failure) && (
        <PageAnswer>
          {completed && (
            <div className="row">
              <StatusLine tone="good">已完成「{completed.nextAction}」</StatusLine>
              <Button size="small" onClick={() => setPlanned({ row: completed, isAfterCompletion: true })}>
                设下一次行动
              </Button>
              <IconButton size="small" label="关闭完成提示" onClick={complete.reset}>
                <X />
              </IconButton>
            </div>
          )}
          {failure && <AlertLine>{failure.message}</AlertLine>}
        </PageAnswer>
      )}
      <div className={styles.blocks}>
        <div className={styles.withSide}>
          <Block title="期间活动" note={`按客户号码去重 · 对比上一${previous}`}>
            <Card>
              <Metrics>
                {activityMetrics.map((metric) => (
                  <ActivityCard
                    key={metric}
                    figure={filter && { ...filter, metric }}
                    metric={metric}
                    query={activity[metric]}
                    onOpen={setOpened}
                  />
                ))}
              </Metrics>
              {!range && (
                <CardBody>
                  <AlertLine>{refusal}</AlertLine>
                </CardBody>
              )}
              {isQuiet && (
                <CardBody>
                  <div className="row">
                    <span className="soft">这段时间还没有跟进记录</span>
                    <Button size="small" onClick={() => openPage('chat')}>
                      去聊天
                    </Button>
                  </div>
                </CardBody>
              )}
            </Card>
          </Block>
          <Block title="现在卡在哪" note="截至现在 · 不随区间变化，不做周期对比">
            <Card>
              <Metrics>
                {currentMetrics.map((metric) => (
                  <CurrentCard
                    key={metric}
                    metric={metric}
                    accountId={accountId}
                    query={current[metric]}
                    onOpen={setOpened}
                  />
                ))}
              </Metrics>
            </Card>
          </Block>
        </div>
        <div className={styles.withSide}>
          <Block title="待处理" note="先逾期，再今天，最后本周">
            <WorkList
              query={work}
              tab={tab}
              onTab={(next) => {
                setTab(next);
                // Back to the first 50 rows, or a list that had grown to 150 would make the next
                // tab read 150 at once.
                setWanted(WORK_ROWS);
              }}
              onRowsWanted={(count) => setWanted(Math.ceil(count / WORK_ROWS) * WORK_ROWS)}
              now={now}
              isCompleting={complete.isPending}
              isOpening={chat.isPending}
              onOpen={chat.mutate}
              onComplete={complete.mutate}
              onPlan={(row) => setPlanned({ row, isAfterCompletion: false })}
            />
          </Block>
          <Today />
        </div>
        <div className={styles.withSide}>
          <Block
            title="近 8 周活动"
            note="每周去重客户"
            aside={
              <span className="note push no-wrap">
                <span className={styles.legend} data-series="followed" />
                已跟进
                <span className={styles.legend} />
                有回复
              </span>
            }
          >
            <Loaded query={trend}>
              {({ weeks }) => (
                <OverviewTrend
                  weeks={weeks}
                  onWeek={(week) =>
                    setOpened({
                      title: `${weekStart(week)} 周 · 已跟进`,
                      explanation: '上海自然周，按客户号码去重。',
                      figure: { week: week.range.start, accountId },
                      unit: '位客户',
                    })
                  }
                />
              )}
            </Loaded>
          </Block>
          <Block title="当前阶段分布" note="每个客户只计一次">
            <Loaded query={stages}>
              {(counts) => (
                <StageBars
                  stages={counts}
                  onStage={(stage) =>
                    setOpened({
                      title: `当前 · ${stage}`,
                      explanation: '按当前可见账号去重，同一客户取最近沟通会话的阶段；未设置的保留为未标注。',
                      figure: { stage, accountId },
                      unit: '位客户',
                    })
                  }
                />
              )}
            </Loaded>
          </Block>
        </div>
        <SalesExport filter={filter} />
      </div>
      {opened && <DrillDown content={opened} chat={chat} onClose={() => setOpened(undefined)} />}
      {planned && (
        <NextActionForm
          {...planned}
          row={latestOf(planned.row, work.data?.rows)}
          onClose={() => setPlanned(undefined)}
          onSaved={() => {
            setPlanned(undefined);
            // The notice of completion offers to plan the next step. Once a step is saved that
            // offer is spent, so the notice goes as well.
            complete.reset();
          }}
        />
      )}
    </Page>
  );
}

/** At once: when the list is read again, the rows below would move up under the next press. */
async function takeOut({ id }: CrmWorkItem): Promise<void> {
  // Query keys match by their beginning, so this reaches the cached pages of other tabs, accounts
  // and lengths too, not just the one on screen.
  const queryKey = ['overview-work'] as const;
  // What is on its way may still have it.
  await queryClient.cancelQueries({ queryKey });
  // A matching query without an answer yet passes undefined, and returning undefined leaves it as
  // it is. `total` falls by the rows really removed: a page of 50 out of 120 that held the row
  // becomes 49 out of 119, and a page without it keeps its total.
  queryClient.setQueriesData<CrmWorkPage>({ queryKey }, (page) => {
    const rows = page && withoutRecord(page.rows, id);
    return rows && { ...page, rows, total: page.total - (page.rows.length - rows.length) };
  });
}

/** A task has an id of its own. In the row of a conversation's next step another one may stand by now. */
function latestOf(row: CrmWorkItem, rows: readonly CrmWorkItem[] = []): CrmWorkItem {
  // A task that is still listed is taken as last read, so the form follows a change brought by
  // polling. If it has left the list, or is of another kind, the row as it was pressed is used.
  return rows.find(({ id, kind }) => kind === 'client-task' && id === row.id) ?? row;
}

/**
 * `& object` strips undefined from the parameter type, and `metric` is left out because
 * `activityOf` adds it for each figure.
 */
type ActivityFilter = Omit<Parameters<typeof queries.overviewActivity>[0] & object, 'metric'>;

/** All figures. Each is read, and fails, alone. */
function useOverview(filter: ActivityFilter | undefined, accountId: string | undefined) {
  // With `retry` off a failure shows after the first attempt, next to a button to try again,
  // instead of hiding behind silent repeats.
  const options = { refetchInterval: usePolling(60_000), retry: false };
  const activityOf = (metric: ActivityMetric) => ({
    ...queries.overviewActivity(filter && { ...filter, metric }),
    ...options,
  });
  // Takes no period, so another range leaves these figures untouched.
  const currentOf = (metric: CurrentMetric) => ({
    ...queries.overviewCurrent({ metric, accountId }),
    ...options,
  });
  // Written out one by one because React needs the same hooks in the same order at each render.
  // The cards look their query up by metric, so a new metric needs an entry here.
  return {
    activity: {
      newCustomers: useQuery(activityOf('newCustomers')),
      followedCustomers: useQuery(activityOf('followedCustomers')),
      repliedCustomers: useQuery(activityOf('repliedCustomers')),
      quotedCustomers: useQuery(activityOf('quotedCustomers')),
    },
    current: {
      overdueIncompleteTasks: useQuery(currentOf('overdueIncompleteTasks')),
      waitingForMeCustomers: useQuery(currentOf('waitingForMeCustomers')),
    },
    stages: useQuery({ ...queries.overviewStages(accountId ?? 'all'), ...options }),
    trend: useQuery({ ...queries.overviewTrend(accountId ?? 'all'), ...options }),
  };
}

/**
 * Takes its data from the shared context of today's work, not from a query of this page. The count
 * stays a dash until there is a board, and a board that is already there remains visible below a
 * failure.
 */
function Today() {
  const { board, count, failed, retry } = useTodayWork();
  return (
    <Block
      title={`待跟进 · 今天提醒 ${board ? count : '—'}`}
      note="沿用今天要处理的六条规则，优先显示最急的五件。"
    >
      <Card>
        {failed && (
          <CardBody>
            <LoadError message="今天的提醒没有读取成功。" retryLabel="加载失败 · 重试" onRetry={retry} />
          </CardBody>
        )}
        {!failed && !board && <SkeletonList rows={3} />}
        {board && (
          <div className={styles.today}>
            <TodayWorkPanel />
          </div>
        )}
      </Card>
    </Block>
  );
}

interface LoadedProps<Data> {
  query: UseQueryResult<Data>;
  children: (data: Data) => React.ReactNode;
}

/**
 * Data is checked before the error, so a failed poll keeps the last good content on screen and the
 * error shows only when nothing was ever read. An empty list counts as data and reaches
 * `children`, which therefore never has to deal with undefined.
 */
function Loaded<Data>({ query, children }: LoadedProps<Data>) {
  const { data, error, isFetching, refetch } = query;
  return (
    <Card>
      {data ? (
        <CardBody>{children(data)}</CardBody>
      ) : error ? (
        <CardBody>
          <LoadError
            message={error.message}
            retryLabel="加载失败 · 重试"
            busy={isFetching}
            onRetry={refetch}
          />
        </CardBody>
      ) : (
        <SkeletonList rows={3} />
      )}
    </Card>
  );
}
