import { useMutation, useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import type { DataSourceTest, SourceKeys, SourceKind } from '../../../shared/pricing/freight-settings.ts';
import { apiClient } from '../../api/api-client.ts';
import { latestFailure } from '../../api/latest-failure.ts';
import { queryClient } from '../../api/query-client.ts';
import { queryKeys } from '../../api/query-keys.ts';
import { queries } from '../../api/query-table.ts';
import { refreshPricing } from '../../api/refresh.ts';
import { Button } from '../../ui/button.tsx';
import { Field, Fields, Input } from '../../ui/field.tsx';
import { AlertLine, StatusLine } from '../../ui/notes.tsx';
import { useUnsavedChangesGuard } from '../../ui/use-unsaved-changes-guard.ts';

const sources: Record<SourceKind, { label: string; test: string }> = {
  amap: { label: '高德 Key', test: '测试高德连接' },
  hsciq: { label: 'HSCIQ Key', test: '测试税则连接' },
};
const sourceKinds = Object.keys(sources) as SourceKind[];
const probeLabels = { geocode: '地理编码', route: '路线', tariff: '税则' };

/** The keys of the services that know distances and customs tariffs. */
export function DataSourceSettings() {
  const { data: status, error } = useQuery(queries.dataSources);
  const [typed, setTyped] = useState<SourceKeys>({});
  const isTyped = Object.keys(typed).length > 0;

  const saving = useMutation({
    mutationFn: apiClient.saveDataSources,
    onSuccess(saved, keys) {
      queryClient.setQueryData(queryKeys.dataSources, saved);
      setTyped((now) => (now === keys ? {} : now));
    },
    // With the map service, ways have other lengths.
    onSettled: refreshPricing,
  });
  const testing = useMutation({ mutationFn: (kind: SourceKind) => apiClient.testDataSource(kind, typed) });
  useUnsavedChangesGuard(isTyped, saving.isPending, '数据源', () => setTyped({}));

  const refusal = (latestFailure(saving, testing) ?? error)?.message;
  return (
    <form
      className="stack"
      onSubmit={(event) => {
        event.preventDefault();
        saving.mutate(typed);
      }}
    >
      {status && sourceKinds.every((kind) => !status[kind].configured) && (
        <p className="soft">未配置数据源，里程与退税率需手动填写</p>
      )}
      <p className="note">
        Key 仅保存在本地加密配置；不写日志、不随安装包分发。留空保存表示清除，未编辑则保留原值。
      </p>
      <Fields size="wide">
        {sourceKinds.map((kind) => {
          const { configured = false, mask = '', source = '' } = status?.[kind] ?? {};
          const { label, test } = sources[kind];
          return (
            <div key={kind} className="stack">
              <Field label={label} hint={configured ? `已配置：${mask} · ${source}` : '未配置'}>
                <Input
                  type="password"
                  autoComplete="new-password"
                  placeholder={mask || '未配置'}
                  value={typed[kind] ?? ''}
                  onChange={({ target }) => {
                    if (!saving.isPending) saving.reset();
                    setTyped({ ...typed, [kind]: target.value });
                  }}
                />
              </Field>
              <div>
                <Button
                  size="small"
                  busy={testing.isPending && testing.variables === kind}
                  disabled={testing.isPending}
                  onClick={() => testing.mutate(kind)}
                >
                  {test}
                </Button>
              </div>
              {testing.variables === kind && testing.data && <Probes results={testing.data.results} />}
            </div>
          );
        })}
      </Fields>
      {refusal && <AlertLine>{refusal}</AlertLine>}
      <div className="row wrap">
        <Button
          type="submit"
          kind={isTyped ? 'primary' : undefined}
          busy={saving.isPending}
          disabled={!isTyped}
        >
          保存数据源
        </Button>
        {saving.isSuccess && <StatusLine tone="good">数据源配置已保存</StatusLine>}
      </div>
      <p className="note">配置文件：{status?.configFile ?? '正在读取'}</p>
    </form>
  );
}

function Probes({ results }: DataSourceTest) {
  return results.map(({ kind, ok, elapsedMs, message }) => (
    <StatusLine key={kind} tone={ok ? 'good' : 'attention'}>
      {probeLabels[kind]} {ok ? `OK · ${elapsedMs} ms` : `失败 · ${elapsedMs} ms · ${message}`}
    </StatusLine>
  ));
}
