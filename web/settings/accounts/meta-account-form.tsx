import { useMutation } from '@tanstack/react-query';
import { Plug } from 'lucide-react';
import { type SubmitEvent, useState } from 'react';
import type { MetaConfigurationInput } from '../../../shared/accounts/account-inputs.ts';
import type { MetaApp, MetaConfiguration } from '../../../shared/accounts/channel-access.ts';
import type { Account } from '../../../shared/types.ts';
import { AccountStatusBadge, accountStatuses } from '../../accounts/account-status-badge.tsx';
import { showAccount } from '../../accounts/cached-accounts.ts';
import { apiClient } from '../../api/api-client.ts';
import { useAccounts, useMetaApps, useMetaConfigurations } from '../../api/queries.ts';
import { queryClient } from '../../api/query-client.ts';
import { queryKeys } from '../../api/query-keys.ts';
import { useRecordForm } from '../../editing/use-record-form.ts';
import { useShell } from '../../shell/shell-context.ts';
import { Button } from '../../ui/button.tsx';
import { Field, Fields, Input } from '../../ui/field.tsx';
import { EmptyState } from '../../ui/placeholders.tsx';
import { Select } from '../../ui/select.tsx';
import { AccessSection } from './access-section.tsx';
import { metaId, metaSecret } from './meta-app-form.tsx';
import { MetaRuntimeGrid } from './meta-runtime-grid.tsx';
import { OutcomeNotice } from './outcome-notice.tsx';

/** What an official number needs to speak through Meta. */
export function MetaAccountSettings() {
  const { data: accounts = [] } = useAccounts();
  const { data: apps = [] } = useMetaApps();
  const { data: configurations = [] } = useMetaConfigurations();
  const { selectedAccountId, openSettings } = useShell();
  const [seenSelection, setSeenSelection] = useState<string>();
  const [chosenId, setChosenId] = useState<string>();
  const official = accounts.filter(({ provider }) => provider === 'meta');
  const officialAccount = (wanted: string | undefined) => official.find(({ id }) => id === wanted);

  // Follows the account that the program works with, as far as that is an official one.
  if (selectedAccountId !== seenSelection) {
    setSeenSelection(selectedAccountId);
    if (officialAccount(selectedAccountId)) setChosenId(selectedAccountId);
  }
  const account = officialAccount(chosenId) ?? officialAccount(selectedAccountId) ?? official[0];

  return (
    <AccessSection title="Meta 账号配置" state={account && <AccountStatusBadge status={account.status} />}>
      {!account && (
        <EmptyState
          icon={<Plug size={24} />}
          title="还没有 Meta 账号"
          description="先在账号管理创建 Meta Cloud API 账号，再返回这里完成官方配置。"
          action={<Button onClick={() => openSettings('accounts', 'more-accounts')}>创建 Meta 账号</Button>}
        />
      )}
      {account && (
        <>
          <Field label="选择官方账号">
            <Select value={account.id} onChange={(event) => setChosenId(event.target.value)}>
              {official.map(({ id, name, status }) => (
                <option key={id} value={id}>
                  {name} · {accountStatuses[status].label}
                </option>
              ))}
            </Select>
          </Field>
          {apps.length === 0 ? (
            <p className="soft">请先保存一个 Meta App，再配置账号。</p>
          ) : (
            <MetaAccount
              key={account.id}
              account={account}
              apps={apps}
              configuration={configurations.find(({ accountId }) => accountId === account.id)}
            />
          )}
        </>
      )}
    </AccessSection>
  );
}

interface MetaAccountProps {
  account: Account;
  apps: MetaApp[];
  configuration: MetaConfiguration | undefined;
}

function MetaAccount({ account, apps, configuration }: MetaAccountProps) {
  const { id, name, status } = account;
  const isConnected = status === 'connected';
  /** Also after a refusal: it may rest on what another window has saved. */
  const refresh = async () => {
    const keys = [queryKeys.accounts, queryKeys.metaConfigurations];
    await Promise.all(keys.map((queryKey) => queryClient.invalidateQueries({ queryKey })));
  };

  const form = useRecordForm({
    stored: configuration,
    // The token is never read: once it is saved, it is gone from here.
    fieldsOf: (read: MetaConfiguration | undefined): MetaConfigurationInput => ({
      appConfigId: read?.appConfigId ?? apps[0]?.id ?? '',
      wabaId: read?.wabaId ?? '',
      phoneNumberId: read?.phoneNumberId ?? '',
      graphApiVersion: read?.graphApiVersion ?? '',
      accessToken: '',
    }),
    read: async () => (await apiClient.metaConfigurations()).find(({ accountId }) => accountId === id),
    save: (whole) => apiClient.updateMetaAccountConfiguration(id, whole),
    show: (saved) =>
      queryClient.setQueryData<MetaConfiguration[]>(queryKeys.metaConfigurations, (all = []) => [
        ...all.filter(({ accountId }) => accountId !== id),
        ...(saved ? [saved] : []),
      ]),
    refresh,
  });
  const field = (name: keyof MetaConfigurationInput) => ({
    name,
    value: form.data[name],
    onChange: ({ target }: { target: { value: string } }) => form.edit({ [name]: target.value }),
  });
  const closeNotice = () => form.edit({});
  const connect = useMutation({
    mutationFn: () => apiClient.connectAccount(id),
    onSuccess(connected) {
      queryClient.invalidateQueries({ queryKey: queryKeys.metaConfigurations });
      return showAccount(connected);
    },
    onError: refresh,
  });
  const isBusy = form.busy || connect.isPending;

  function submit(event: SubmitEvent) {
    event.preventDefault();
    const question =
      '保存将暂停该账号的发送和新消息接收。保存后需点击“验证并恢复连接”，验证成功才恢复。现在保存？';
    if (isConnected && !confirm(question)) return;
    connect.reset();
    form.submit(form.data);
  }

  function restore() {
    closeNotice();
    connect.mutate();
  }

  return (
    <>
      {configuration && <MetaRuntimeGrid configuration={configuration} />}
      <form className="stack" aria-label="Meta 账号配置表单" onSubmit={submit}>
        <Fields size="wide">
          <Field label="Meta App">
            <Select required {...field('appConfigId')}>
              {apps.map((app) => (
                <option key={app.id} value={app.id}>
                  {app.name}
                </option>
              ))}
            </Select>
          </Field>
          <Field label="WABA ID">
            <Input {...metaId} {...field('wabaId')} />
          </Field>
          <Field label="Phone Number ID">
            <Input {...metaId} {...field('phoneNumberId')} placeholder="发送号码资源 ID，不是手机号" />
          </Field>
          <Field label="Graph API 版本">
            <Input
              required
              placeholder="例如 vXX.X，请使用 Meta 当前支持版本"
              {...field('graphApiVersion')}
            />
          </Field>
          <Field
            span="all"
            label="System User Access Token"
            hint={configuration && `当前已保存：${configuration.accessTokenMask}`}
          >
            <Input {...metaSecret} {...field('accessToken')} placeholder="每次保存必须重新输入，不会回显" />
          </Field>
        </Fields>
        <p className="note">
          {isConnected
            ? '保存将暂停该账号的发送和新消息接收；验证成功后恢复。保存前会再次确认。'
            : '保存后账号保持暂停；请验证并恢复连接。失败时可检查配置后重试。'}
        </p>
        <div className="row">
          <Button type="submit" disabled={connect.isPending} busy={form.busy}>
            保存配置
          </Button>
          <Button disabled={!configuration || isBusy} busy={connect.isPending} onClick={restore}>
            验证并恢复连接
          </Button>
        </div>
      </form>
      {form.isSaved && (
        <OutcomeNotice tone="good" onClose={closeNotice}>
          Meta
          账号配置已加密保存；该账号已暂停，请点击“验证并恢复连接”；验证失败会保持暂停，检查凭据后可重试。
        </OutcomeNotice>
      )}
      {form.error && (
        <OutcomeNotice tone="bad" onClose={closeNotice}>
          {form.error.message}。配置未完成，账号可能已暂停；请核对当前状态，再验证并恢复连接。
        </OutcomeNotice>
      )}
      {connect.data && (
        <OutcomeNotice tone="good" onClose={connect.reset}>
          {connect.data.status === 'connected'
            ? `官方账号“${name}”验证通过并已连接。`
            : `“${name}”验证请求已完成，当前状态：${accountStatuses[connect.data.status].label}。`}
        </OutcomeNotice>
      )}
      {connect.error && (
        <OutcomeNotice tone="bad" onClose={connect.reset}>
          {connect.error.message}
        </OutcomeNotice>
      )}
    </>
  );
}
