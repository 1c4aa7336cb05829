import { useMutation } from '@tanstack/react-query';
import { FolderOpen, RefreshCw } from 'lucide-react';
import type { ReactNode } from 'react';
import { AccountStatusLabel } from '../accounts/account-status-label.tsx';
import { apiClient } from '../api/api-client.ts';
import { useAccounts } from '../api/queries.ts';
import { failureWords } from '../api/refusal-words.ts';
import { DataHealthCard } from '../data-health/data-health-card.tsx';
import { DataSafetyCard } from '../data-safety/data-safety-card.tsx';
import { formatLocalDateTime } from '../format/dates.ts';
import { useLastEvent } from '../shell/last-event.ts';
import { Badge } from '../ui/badge.tsx';
import { Button } from '../ui/button.tsx';
import { Card, CardBody, Facts } from '../ui/card.tsx';
import { LatinText } from '../ui/latin-text.tsx';
import { AlertLine } from '../ui/notes.tsx';
import { useNowTicker } from '../ui/use-now-ticker.ts';
import { useSettingsFeedback } from './settings-feedback.ts';
import { useHealth, useRuntime } from './use-runtime.ts';

/** For the moment when something doesn't work: each card tells what it knows, whatever the others can't read. */
export function DiagnosticsSection() {
  return (
    <>
      <DataHealthCard />
      <ServiceCard />
      <ConnectionsCard />
      <ErrorsCard />
      <LogCard />
      <DataSafetyCard />
    </>
  );
}

function ServiceCard() {
  const health = useHealth();
  const accounts = useAccounts();
  const runtime = useRuntime();
  const isServing = health.isSuccess && health.data.health.status === 'ok';
  const online = accounts.data?.filter(({ status }) => status === 'connected').length ?? 0;
  const isReading = health.isFetching || accounts.isFetching || runtime.isFetching;

  function readAgain() {
    for (const { refetch } of [health, accounts, runtime]) refetch();
  }

  return (
    <Card
      title="服务状态"
      note="检查账号连接和本地服务。"
      actions={
        <Button size="small" disabled={isReading} onClick={readAgain}>
          <RefreshCw />
          刷新
        </Button>
      }
    >
      <CardBody>
        <Facts
          facts={[
            [
              'API',
              <Badge key="api" form="plain" tone={isServing ? 'good' : 'attention'}>
                {isServing ? '正常' : '未就绪'}
              </Badge>,
            ],
            ['数据库', health.data?.health.database ?? '—'],
            ['在线账号', online],
          ]}
        />
        {health.error && <AlertLine>{health.error.message}</AlertLine>}
      </CardBody>
    </Card>
  );
}

function ConnectionsCard() {
  const { data: server } = useHealth();
  const { data: runtime } = useRuntime();
  const { data: accounts = [] } = useAccounts();
  const isReconnecting = accounts.some(({ status }) => status === 'reconnecting');
  const now = useNowTicker(isReconnecting ? 1000 : undefined);
  return (
    <Card id="service-details" title="连接详情">
      <CardBody>
        <Facts
          facts={[
            ['API 端口', server?.health.apiPort ?? runtime?.apiPort ?? '—'],
            ['检查往返耗时', server ? `${server.elapsed} ms` : '—'],
            ...accounts.map((account): [string, ReactNode] => [
              account.name,
              <AccountStatusLabel key={account.id} account={account} now={now} />,
            ]),
          ]}
        />
      </CardBody>
    </Card>
  );
}

function ErrorsCard() {
  const { data: accounts = [] } = useAccounts();
  const lastEvent = useLastEvent();
  const failing = accounts.filter(({ lastError }) => lastError);
  return (
    <Card title="最近错误">
      <CardBody>
        {failing.map(({ id, name, lastError }) => (
          <AlertLine key={id}>
            {name}：{failureWords(lastError ?? '')}
          </AlertLine>
        ))}
        {failing.length === 0 && <p className="soft">当前账号未报告连接错误。</p>}
        <p className="note">
          最近事件：
          {lastEvent ? `${lastEvent.eventType} · ${formatLocalDateTime(lastEvent.occurredAt)}` : '暂无新事件'}
        </p>
      </CardBody>
    </Card>
  );
}

function LogCard() {
  const { data: runtime } = useRuntime();
  const sayBelow = useSettingsFeedback();
  const open = useMutation({
    mutationFn: apiClient.openLogDirectory,
    onMutate: () => sayBelow(''),
    onSuccess: () => sayBelow('已打开日志目录。'),
  });
  const canOpen = runtime?.canOpenLogs === true;
  return (
    <Card
      title="日志目录"
      actions={
        <Button
          size="small"
          disabled={!canOpen}
          busy={open.isPending}
          title={canOpen ? undefined : '当前部署未启用桌面目录操作。'}
          onClick={() => open.mutate()}
        >
          <FolderOpen />
          打开日志目录
        </Button>
      }
    >
      <CardBody>
        <p>{runtime ? <LatinText text={runtime.logDirectory} /> : '正在读取'}</p>
        {!canOpen && <p className="note">当前部署未启用桌面目录操作。</p>}
        {open.error && <AlertLine>{open.error.message}</AlertLine>}
      </CardBody>
    </Card>
  );
}
