import { useMutation } from '@tanstack/react-query';
import { Copy } from 'lucide-react';
import { type SubmitEvent, useRef, useState } from 'react';
import type { MetaAppInput } from '../../../shared/accounts/account-inputs.ts';
import type { MetaApp } from '../../../shared/accounts/channel-access.ts';
import { apiClient } from '../../api/api-client.ts';
import { useMetaApps } from '../../api/queries.ts';
import { queryClient } from '../../api/query-client.ts';
import { queryKeys } from '../../api/query-keys.ts';
import { readStored, writeStored } from '../../browser-storage.ts';
import { Button } from '../../ui/button.tsx';
import { Field, Fields, Input } from '../../ui/field.tsx';
import { LatinText } from '../../ui/latin-text.tsx';
import { AlertLine } from '../../ui/notes.tsx';
import { AccessSection } from './access-section.tsx';
import styles from './meta-app-form.module.css';
import { OutcomeNotice } from './outcome-notice.tsx';
import { isPublicWebhookBase, publicWebhookUrl } from './public-webhook-url.ts';

const baseKey = 'vorn.public-webhook-base.v1';

/** Meta numbers all that it keeps. What was copied may have blanks around it. */
export const metaId = {
  required: true,
  inputMode: 'numeric',
  pattern: String.raw`\s*\d{4,40}\s*`,
  title: '请填写至少 4 位的数字 ID',
} as const;

export const metaSecret = {
  required: true,
  type: 'password',
  minLength: 8,
  title: '至少 8 个字符',
  autoComplete: 'new-password',
} as const;

/** The apps at Meta that the owner's official numbers belong to, and where Meta is to report to. */
export function MetaApps() {
  const { data: apps = [] } = useMetaApps();
  const [base, setBase] = useState(() => readStored(baseKey) ?? '');
  const [isKept, setIsKept] = useState(true);
  const isWrong = base.trim() !== '' && !isPublicWebhookBase(base);
  return (
    <AccessSection title="Meta App">
      {apps.length === 0 && <p className="soft">尚未保存 Meta App</p>}
      {apps.length > 0 && (
        <ul className={styles.apps}>
          {apps.map((app) => (
            <AppRow key={app.id} app={app} base={base} />
          ))}
        </ul>
      )}
      <Field
        label="已有服务器：公网 HTTPS 基址"
        error={isWrong && '基址必须为公网 HTTPS，不能包含本机、内网地址、凭据、查询参数或片段。'}
        hint="这里只检查地址格式，不检测公网可达性。请自行配置 HTTPS、转发和验签，并在 Meta 后台验证；仅保存凭据或连接验证成功不代表能接收消息。"
      >
        <Input
          type="url"
          placeholder="填写你已部署的公网 HTTPS 基址"
          value={base}
          onChange={(event) => {
            setBase(event.target.value);
            setIsKept(writeStored(baseKey, event.target.value));
          }}
        />
      </Field>
      {!isKept && <AlertLine>公网基址无法在本机保存，下次需要重新填写。</AlertLine>}
      <NewApp />
    </AccessSection>
  );
}

function AppRow({ app, base }: { app: MetaApp; base: string }) {
  const address = publicWebhookUrl(app.webhookPath, base);
  const copy = useMutation({
    async mutationFn() {
      if (!address) throw new Error('请先填写已有服务器的公网 HTTPS 基址，并完成转发部署和 Meta 回调验证。');
      await navigator.clipboard.writeText(address).catch(() => {
        throw new Error('浏览器未允许复制，请手动选择回调地址。');
      });
    },
  });
  return (
    <li>
      <p>
        <span className="strong">{app.name}</span> · App ID <LatinText text={app.appId} />
      </p>
      <p className="note">
        App Secret <LatinText text={app.appSecretMask} /> · Verify Token{' '}
        <LatinText text={app.verifyTokenMask} />
      </p>
      <div className="row">
        <p className={styles.address}>
          Webhook 回调：{address ? <LatinText text={address} /> : '待配置公网 HTTPS 基址'}
        </p>
        <Button size="small" aria-label="复制 Webhook 回调地址" onClick={() => copy.mutate()}>
          <Copy />
          复制
        </Button>
      </div>
      {copy.isSuccess && (
        <OutcomeNotice tone="good" onClose={copy.reset}>
          “{app.name}”的 Webhook 回调地址已复制。
        </OutcomeNotice>
      )}
      {copy.error && (
        <OutcomeNotice tone="bad" onClose={copy.reset}>
          {copy.error.message}
        </OutcomeNotice>
      )}
    </li>
  );
}

function NewApp() {
  const form = useRef<HTMLFormElement>(null);
  const save = useMutation({
    mutationFn: apiClient.createMetaApp,
    onSuccess(saved) {
      form.current?.reset();
      queryClient.setQueryData<MetaApp[]>(queryKeys.metaApps, (apps = []) => [...apps, saved]);
      // What is on its way may be older.
      queryClient.invalidateQueries({ queryKey: queryKeys.metaApps });
    },
  });

  function submit(event: SubmitEvent<HTMLFormElement>) {
    event.preventDefault();
    // The server trims what may be trimmed.
    save.mutate(Object.fromEntries(new FormData(event.currentTarget)) as MetaAppInput);
  }

  return (
    <form ref={form} className="stack" aria-label="保存 Meta App" onSubmit={submit}>
      <Fields size="wide">
        <Field label="配置名称">
          <Input name="name" required maxLength={80} placeholder="例如：正式环境 Meta App" />
        </Field>
        <Field label="App ID">
          <Input name="appId" {...metaId} />
        </Field>
        <Field label="App Secret">
          <Input name="appSecret" {...metaSecret} />
        </Field>
        <Field label="Webhook Verify Token" hint="该值用于 Meta 首次验证回调，不是 Access Token。">
          <Input name="verifyToken" {...metaSecret} />
        </Field>
      </Fields>
      <div>
        <Button type="submit" busy={save.isPending}>
          保存 Meta App
        </Button>
      </div>
      {save.data && (
        <OutcomeNotice tone="good" onClose={save.reset}>
          Meta App“{save.data.name}”已保存，密钥仅保留脱敏结果。
        </OutcomeNotice>
      )}
      {save.error && (
        <OutcomeNotice tone="bad" onClose={save.reset}>
          {save.error.message}
        </OutcomeNotice>
      )}
    </form>
  );
}
