import { useMutation, useQuery } from '@tanstack/react-query';
import { type SubmitEvent, useState } from 'react';
import type { ReceptionOverview } from '../../../shared/reception/reception-records.ts';
import {
  type ReceptionInput,
  type ReceptionSettings,
  receptionInputSchema,
} from '../../../shared/reception/settings-schema.ts';
import { apiClient } from '../../api/api-client.ts';
import { useAccounts, useAiProviders } from '../../api/queries.ts';
import { queryClient } from '../../api/query-client.ts';
import { queryKeys } from '../../api/query-keys.ts';
import { queries } from '../../api/query-table.ts';
import { refreshReception } from '../../api/refresh.ts';
import { changeLatest, type Merged } from '../../editing/merge-changes.ts';
import { useSectionForm } from '../../settings/business/use-section-form.ts';
import { Badge } from '../../ui/badge.tsx';
import { Button } from '../../ui/button.tsx';
import { Card, CardBody } from '../../ui/card.tsx';
import { Check } from '../../ui/check.tsx';
import { Field, FieldGroup, Fields, TextArea } from '../../ui/field.tsx';
import { AlertLine, StatusLine } from '../../ui/notes.tsx';
import { LoadError } from '../../ui/placeholders.tsx';
import { Select } from '../../ui/select.tsx';
import { CommitmentsEditor } from './commitments-editor.tsx';
import { PublicFactsEditor } from './public-facts-editor.tsx';
import type { ReceptionFields, TypedReception } from './reception-form.ts';
import { ReplyRulesForm } from './reply-rules-form.tsx';
import { useReceptionOverview } from './use-reception-overview.ts';
import { RecentReception, WaitingCustomers } from './waiting-customers.tsx';

/** Whether a model answers customers, on which accounts, and what it may tell them. */
export function ReceptionSettingsCard() {
  const { data: overview, error, isFetching, refetch } = useReceptionOverview();
  if (overview) return <ReceptionForm overview={overview} readError={error?.message} />;
  return (
    <Card id="reception" title="AI 接待">
      <CardBody>
        {error ? (
          <LoadError message={error.message} busy={isFetching} onRetry={refetch} />
        ) : (
          <StatusLine busy>正在读取…</StatusLine>
        )}
      </CardBody>
    </Card>
  );
}

/** What the server keeps of them by itself is not sent back. */
function inputOf({ revision: _, enabledAt: _at, ...input }: ReceptionSettings): ReceptionInput {
  return input;
}

async function save(input: Merged<ReceptionInput>, latest: ReceptionOverview): Promise<ReceptionOverview> {
  return { ...latest, settings: await apiClient.saveReception(input) };
}

interface ReceptionFormProps {
  overview: ReceptionOverview;
  readError: string | undefined;
}

function ReceptionForm({ overview, readError }: ReceptionFormProps) {
  const isOn = overview.settings.enabled;
  const { data: accounts } = useAccounts();
  const form = useSectionForm<ReceptionInput, ReceptionOverview, TypedReception>({
    settings: overview,
    queryKey: queryKeys.reception,
    sectionOf: ({ settings }) => inputOf(settings),
    schema: receptionInputSchema,
    read: apiClient.reception,
    save,
    // An account that was removed meanwhile has no box any more to take it out.
    prepare: (typed) => ({
      ...typed,
      accountIds: typed.accountIds.filter((id) => accounts?.some((account) => account.id === id) ?? true),
    }),
    refresh: refreshReception,
    subject: 'AI 接待设置',
  });
  // Leaves alone what is typed and not saved yet.
  const switchOff = useMutation({
    async mutationFn() {
      const latest = await apiClient.reception();
      return save(changeLatest(inputOf(latest.settings), { enabled: false }), latest);
    },
    onSuccess: (saved) => queryClient.setQueryData(queryKeys.reception, saved),
    onSettled: refreshReception,
  });
  const [isSwitching, setIsSwitching] = useState(false);
  const busy = form.busy || switchOff.isPending;

  function toggle() {
    setIsSwitching(true);
    if (isOn) switchOff.mutate();
    else {
      switchOff.reset();
      form.submit({ enabled: true });
    }
  }

  function submit(event: SubmitEvent) {
    event.preventDefault();
    setIsSwitching(false);
    switchOff.reset();
    form.submit();
  }

  // Every save resets the switch: what that one says is the latest.
  const refusal = switchOff.isIdle ? form.refusal : switchOff.error?.message;
  const failure = readError ?? refusal ?? (overview.error || undefined);
  const isDone = !form.dirty && (form.isSaved || switchOff.isSuccess);
  return (
    <Card
      id="reception"
      title={
        <span className="row">
          AI 接待
          <Badge tone={isOn ? 'good' : undefined}>{isOn ? '已开启' : '已关闭'}</Badge>
        </span>
      }
      note="开启后处理所选账号的客户新消息；真实渠道回复须确认发送，业务员回复后转为人工接管。"
      actions={
        <Button
          kind={isOn ? undefined : 'primary'}
          busy={busy && isSwitching}
          disabled={busy}
          onClick={toggle}
        >
          {isOn ? '关闭 AI 接待' : '开启 AI 接待'}
        </Button>
      }
    >
      <CardBody>
        <form ref={form.ref} noValidate onSubmit={submit}>
          <fieldset className="stack" disabled={busy}>
            <Basics data={form.data} edit={form.edit} errorOf={form.errorOf} />
            <p className="note">
              AI
              只依据以上资料、产品库和知识库回复；价格、折扣、交期、库存和认证只按业务授权发出。付款账户、退款、投诉和看不懂的附件会转给业务员，并礼貌告知客户。
            </p>
            {failure && <AlertLine>{failure}</AlertLine>}
            <div className="row wrap">
              <Button
                type="submit"
                kind={form.dirty && isOn ? 'primary' : undefined}
                busy={busy && !isSwitching}
                disabled={!form.dirty}
              >
                保存设置
              </Button>
              {form.dirty && <StatusLine>有未保存的修改</StatusLine>}
              {isDone && (
                <StatusLine tone="good">
                  {isOn ? '设置已生效，等待客户新消息。' : 'AI 接待已关闭。'}
                </StatusLine>
              )}
            </div>
          </fieldset>
        </form>
      </CardBody>
      <CardBody>
        <WaitingCustomers {...overview} />
        <RecentReception jobs={overview.jobs} />
      </CardBody>
    </Card>
  );
}

function Basics(fields: ReceptionFields) {
  const { data, edit, errorOf } = fields;
  const { data: accounts = [] } = useAccounts();
  const { data: models = [] } = useAiProviders();
  const { data: products = [], error } = useQuery(queries.products);
  const text = (name: 'companyInfo' | 'instructions', label: string, placeholder: string) => (
    <Field label={label} error={errorOf(name)}>
      <TextArea
        name={name}
        rows={3}
        maxLength={6000}
        placeholder={placeholder}
        value={data[name]}
        onChange={({ target }) => edit({ [name]: target.value })}
      />
    </Field>
  );
  return (
    <>
      <Fields size="wide">
        <Field label="接待模型" span="two">
          <Select
            value={data.providerId ?? ''}
            onChange={({ target }) => edit({ providerId: target.value || null })}
          >
            <option value="">选择已配置的模型</option>
            {models
              .filter(({ kind, enabled }) => kind === 'openai' && enabled)
              .map(({ id, name, model }) => (
                <option key={id} value={id}>
                  {name} · {model}
                </option>
              ))}
          </Select>
        </Field>
      </Fields>
      <FieldGroup label="接待账号">
        {accounts.map(({ id, name, status }) => (
          <Check
            key={id}
            checked={data.accountIds.includes(id)}
            onChange={({ target }) =>
              edit({
                accountIds: target.checked
                  ? [...data.accountIds, id]
                  : data.accountIds.filter((other) => other !== id),
              })
            }
          >
            {name} <span className="note">{status === 'connected' ? '在线' : '未连接'}</span>
          </Check>
        ))}
      </FieldGroup>
      {text(
        'companyInfo',
        '公司与产品补充资料',
        '主营产品、服务范围、样品与包装说明等可以告诉客户的内容。不要填写内部成本和密钥。',
      )}
      {text('instructions', '接待要求', '语气、称呼、需要先问清的内容等。不要填写内部成本和密钥。')}
      {error && <AlertLine>产品读取失败：{error.message}</AlertLine>}
      <PublicFactsEditor {...fields} products={products} />
      <CommitmentsEditor {...fields} products={products} accounts={accounts} />
      <ReplyRulesForm {...fields} />
    </>
  );
}
