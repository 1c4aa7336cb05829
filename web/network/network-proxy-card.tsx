import { useMutation, useQuery } from '@tanstack/react-query';
import type { SubmitEvent } from 'react';
import type { NetworkMode, NetworkStatus } from '../../shared/network/network-status.ts';
import { apiClient } from '../api/api-client.ts';
import { latestFailure } from '../api/latest-failure.ts';
import { queries } from '../api/query-table.ts';
import { useRecordForm } from '../editing/use-record-form.ts';
import { Button } from '../ui/button.tsx';
import { Card, CardBody } from '../ui/card.tsx';
import { Field, Fields, Input } from '../ui/field.tsx';
import { Fold } from '../ui/fold.tsx';
import { LatinText } from '../ui/latin-text.tsx';
import { AlertLine, StatusLine } from '../ui/notes.tsx';
import { Select } from '../ui/select.tsx';
import { EffectiveNetworkSummary } from './effective-network-summary.tsx';
import { NetworkTargetRow } from './network-target-row.tsx';
import { showSavedNetwork } from './saved-network.ts';

const modes: Record<NetworkMode, { label: string; note: string }> = {
  automatic: {
    label: '自动使用系统代理',
    note: '保存后沿用启动时读取的系统代理配置；未配置时直接连接。',
  },
  manual: { label: '手动代理', note: '填写代理地址，保存后立即生效。' },
  direct: { label: '直接连接', note: '保存后直接连接，不继承系统代理。' },
};

type Route = Pick<NetworkStatus, 'mode' | 'proxyUrl'>;

interface NetworkProxyCardProps {
  /** Stands inside the linking of a number, where a save is a new attempt. */
  login?: boolean;
  onApplied?: () => void;
}

/** The way to WhatsApp and Meta: what the system says, a proxy of the user's own, or none. */
export function NetworkProxyCard({ login = false, onApplied }: NetworkProxyCardProps) {
  if (login) return <ProxyForm login onApplied={onApplied} />;
  return (
    <Card id="network" title="网络代理">
      <CardBody>
        <ProxyForm login={false} onApplied={onApplied} />
      </CardBody>
    </Card>
  );
}

function ProxyForm({ login, onApplied }: { login: boolean; onApplied: (() => void) | undefined }) {
  const { data: status, error } = useQuery(queries.network);
  const form = useRecordForm<Route, Route>({
    stored: status ?? { mode: 'automatic', proxyUrl: '' },
    fieldsOf: ({ mode, proxyUrl }) => ({ mode, proxyUrl }),
    read: apiClient.networkSettings,
    async save(route) {
      const saved = await apiClient.saveNetworkProxy(route);
      showSavedNetwork(saved);
      return saved;
    },
    onSaved: onApplied,
  });
  const { mode, proxyUrl } = form.data;
  const isManual = mode === 'manual';
  const route = { mode, proxyUrl: isManual ? proxyUrl : '' };
  const isAddressMissing = isManual && proxyUrl.trim() === '';

  const test = useMutation({ mutationFn: () => apiClient.testNetworkProxy({ ...route, target: 'all' }) });

  function edit(change: Partial<Route>) {
    form.edit(change);
    test.reset();
  }

  function submit(event: SubmitEvent) {
    event.preventDefault();
    form.submit(route);
  }

  const failure = latestFailure(test, form) ?? error;
  return (
    <form className="stack" onSubmit={submit}>
      <EffectiveNetworkSummary status={status} />
      {login && <h3 className="strong">网络代理</h3>}
      <Fields size="wide">
        <Field label="连接方式" hint={modes[mode].note}>
          <Select
            aria-label="代理连接方式"
            value={mode}
            onChange={(event) => edit({ mode: event.target.value as NetworkMode })}
          >
            {Object.entries(modes).map(([value, { label }]) => (
              <option key={value} value={value}>
                {label}
              </option>
            ))}
          </Select>
        </Field>
        <Field label="代理地址">
          <Input
            // Who opens these settings with a proxy of their own comes to change it.
            autoFocus={!login}
            placeholder="http://127.0.0.1:7897"
            autoComplete="off"
            spellCheck={false}
            disabled={!isManual}
            value={proxyUrl}
            onChange={(event) => edit({ proxyUrl: event.target.value })}
          />
        </Field>
      </Fields>
      <div className="row">
        <Button disabled={form.busy || isAddressMissing} busy={test.isPending} onClick={() => test.mutate()}>
          测试连通性
        </Button>
        <Button
          type="submit"
          kind={login ? undefined : 'primary'}
          disabled={!status || isAddressMissing}
          busy={form.busy}
        >
          {login ? '保存并重试' : '保存代理'}
        </Button>
      </div>
      {test.isPending && <StatusLine>依次检测 WhatsApp 与 Meta Graph，每项最多 8 秒…</StatusLine>}
      <NetworkTargetRow results={test.data?.results} />
      {failure && <AlertLine>{failure.message}</AlertLine>}
      {form.isSaved && <StatusLine tone="good">已保存，连接将使用新配置，无需重启应用。</StatusLine>}
      <Fold title="高级连接信息">
        <p className="soft">
          桌面版启动时读取系统代理；修改系统代理后请重启软件，或直接填写手动地址。手动地址支持
          http://、https://、socks5://。配置文件：
          {status ? <LatinText text={status.configFile} /> : '正在读取…'}
        </p>
      </Fold>
    </form>
  );
}
