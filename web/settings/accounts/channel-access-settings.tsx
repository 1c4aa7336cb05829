import { useMutation } from '@tanstack/react-query';
import { RefreshCw } from 'lucide-react';
import { useState } from 'react';
import type { IntegrationPreferenceInput } from '../../../shared/accounts/account-inputs.ts';
import { apiClient } from '../../api/api-client.ts';
import {
  useAccounts,
  useIntegrationPreference,
  useMetaApps,
  useMetaConfigurations,
} from '../../api/queries.ts';
import { queryClient } from '../../api/query-client.ts';
import { queryKeys } from '../../api/query-keys.ts';
import { changeLatest } from '../../editing/merge-changes.ts';
import { useShell } from '../../shell/shell-context.ts';
import { Button } from '../../ui/button.tsx';
import { Choices } from '../../ui/check.tsx';
import { Field } from '../../ui/field.tsx';
import { Select } from '../../ui/select.tsx';
import { AccessSection } from './access-section.tsx';
import { ChannelGuide } from './channel-guide.tsx';
import { MetaAccountSettings } from './meta-account-form.tsx';
import { MetaApps } from './meta-app-form.tsx';
import { OutcomeNotice } from './outcome-notice.tsx';

type Strategy = IntegrationPreferenceInput['strategy'];

const strategies: { value: Strategy; label: string; note: string }[] = [
  { value: 'free_first', label: '免费优先', note: '默认新建 WhatsApp Web 账号' },
  { value: 'official_first', label: '官方优先', note: '默认新建 Meta 账号' },
  { value: 'hybrid', label: '混合共存', note: '按账号与线索分别路由' },
];

/** Only the mixed strategy leaves the channel to the user. */
const requiredProviders = {
  free_first: { defaultProvider: 'whatsapp_web' },
  official_first: { defaultProvider: 'meta' },
  hybrid: {},
} as const;

/** Which channel new accounts take, and what Meta's official one needs. */
export function ChannelAccessSettings() {
  const { openSettings } = useShell();
  const queries = [useAccounts(), useIntegrationPreference(), useMetaApps(), useMetaConfigurations()];
  const failed = queries.find(({ error }) => error);
  const [closedError, setClosedError] = useState<Error | null>(null);

  function readAgain() {
    for (const { refetch } of queries) refetch();
  }

  return (
    <div className="stack" data-gap="wide">
      <header className="row">
        <div className="grow">
          <p className="note">CHANNEL ACCESS</p>
          <h2 className="heading">Quorvel接入设置</h2>
          <p className="soft">管理免费非官方通道、Meta 官方 API 与多账号混合运行策略。</p>
        </div>
        <Button disabled={queries.some(({ isFetching }) => isFetching)} onClick={readAgain}>
          <RefreshCw />
          刷新配置
        </Button>
        <Button onClick={() => openSettings('accounts')}>账号管理</Button>
      </header>
      {failed?.error && failed.error !== closedError && (
        <OutcomeNotice tone="bad" onRetry={readAgain} onClose={() => setClosedError(failed.error)}>
          {failed.error.message}
        </OutcomeNotice>
      )}
      <StrategyChoice />
      <MetaApps />
      <MetaAccountSettings />
      <ChannelGuide />
    </div>
  );
}

function StrategyChoice() {
  const { data: preference, error } = useIntegrationPreference();
  const save = useMutation({
    async mutationFn(choice: Partial<IntegrationPreferenceInput>) {
      const { strategy, defaultProvider } = await apiClient.integrationPreference();
      const wanted = { strategy, defaultProvider, ...choice };
      const required = { ...wanted, ...requiredProviders[wanted.strategy] };
      return apiClient.updateIntegrationPreference(changeLatest({ strategy, defaultProvider }, required));
    },
    onSuccess: (saved) => queryClient.setQueryData(queryKeys.integrationPreference, saved),
  });

  function choose(choice: Partial<IntegrationPreferenceInput>) {
    if (preference && !save.isPending) save.mutate(choice);
  }

  const isHybrid = preference?.strategy === 'hybrid';
  return (
    <AccessSection title="接入策略">
      {!preference && <p className="soft">{error ? '接入策略暂不可用，请重试。' : '正在读取…'}</p>}
      {preference && (
        <>
          <Choices
            label="接入策略"
            value={preference.strategy}
            options={strategies}
            disabled={save.isPending}
            onChange={(strategy) => choose({ strategy })}
          />
          <Field
            label="默认新建通道"
            hint={isHybrid ? '混合模式可选择账号创建时的推荐项' : '当前策略已固定默认通道；不会改变现有账号'}
          >
            <Select
              value={preference.defaultProvider}
              disabled={!isHybrid || save.isPending}
              onChange={(event) =>
                choose({
                  strategy: 'hybrid',
                  defaultProvider: event.target.value as IntegrationPreferenceInput['defaultProvider'],
                })
              }
            >
              <option value="whatsapp_web">WhatsApp Web</option>
              <option value="meta">Meta Cloud API</option>
            </Select>
          </Field>
        </>
      )}
      {save.isSuccess && (
        <OutcomeNotice tone="good" onClose={save.reset}>
          接入策略已保存；现有账号、登录状态和历史数据均未改动。
        </OutcomeNotice>
      )}
      {save.error && (
        <OutcomeNotice tone="bad" onClose={save.reset}>
          {save.error.message}
        </OutcomeNotice>
      )}
    </AccessSection>
  );
}
