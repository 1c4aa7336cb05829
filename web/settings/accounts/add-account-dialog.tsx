import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import type { AccountInput } from '../../../shared/accounts/account-inputs.ts';
import type { Account } from '../../../shared/types.ts';
import { showAccount } from '../../accounts/cached-accounts.ts';
import { apiClient } from '../../api/api-client.ts';
import { useCapabilities, useIntegrationPreference } from '../../api/queries.ts';
import { NewRecord } from '../../editing/new-record.ts';
import { useShell } from '../../shell/shell-context.ts';
import { Button } from '../../ui/button.tsx';
import { Field, Fields, Input } from '../../ui/field.tsx';
import { Modal } from '../../ui/modal.tsx';
import { AlertLine, Remark } from '../../ui/notes.tsx';
import { Select } from '../../ui/select.tsx';

const fields = [
  { name: 'name', label: '账号名称', placeholder: '例如：北美销售' },
  { name: 'phone', label: '号码（可选）', placeholder: '登录后可自动获取' },
  { name: 'purposeLabel', label: '用途标签', placeholder: '例如：批发询盘' },
  { name: 'region', label: '地区', placeholder: '例如：北美' },
] as const;

/** Makes an account and leads on to what its channel needs next. */
export function AddAccountDialog({ onClose }: { onClose: () => void }) {
  const { data: capabilities } = useCapabilities();
  const { data: preference } = useIntegrationPreference();
  const { selectAccount, linkAccount, openSettings } = useShell();
  const [chosen, setChosen] = useState<Account['provider']>();
  const provider = chosen ?? preference?.defaultProvider ?? 'whatsapp_web';
  const [texts, setTexts] = useState({ name: '', phone: '', purposeLabel: '', region: '' });
  const [leadTypes, setLeadTypes] = useState('');

  const [creation] = useState(() => new NewRecord<AccountInput>());
  const create = useMutation({
    mutationFn() {
      const account = {
        ...Object.fromEntries(Object.entries(texts).filter(([, text]) => text.trim())),
        name: texts.name,
        provider,
        leadTypes: leadTypes
          .split(/[,，]/)
          .map((type) => type.trim())
          .filter(Boolean),
        riskAccepted: true,
      };
      return creation.save<Account>(account, {
        create: apiClient.createAccount,
        // An account can't be edited: an empty one gives way to another.
        async correct({ id, status }) {
          if (status === 'unconfigured') await apiClient.deleteAccount(id);
          return undefined;
        },
      });
    },
    async onSuccess(account) {
      await showAccount(account);
      onClose();
      selectAccount(account.id);
      if (provider === 'whatsapp_web') linkAccount(account.id);
      if (provider === 'meta') openSettings('connection', 'channels');
    },
  });

  return (
    <Modal
      title="添加 WhatsApp 账号"
      locked={create.isPending}
      onClose={onClose}
      onSubmit={() => create.mutate()}
      actions={
        <>
          <Button disabled={create.isPending} onClick={onClose}>
            取消
          </Button>
          <Button type="submit" kind="primary" busy={create.isPending}>
            创建账号
          </Button>
        </>
      }
    >
      <Field label="通道">
        <Select value={provider} onChange={(event) => setChosen(event.target.value as Account['provider'])}>
          <option value="whatsapp_web">WhatsApp Web 免费非官方通道</option>
          <option value="meta">Meta Cloud API 官方通道</option>
          {capabilities?.demoProviderEnabled && <option value="demo">Demo 测试通道</option>}
        </Select>
      </Field>
      <Fields>
        {fields.map(({ name, label, placeholder }) => (
          <Field key={name} label={label}>
            <Input
              autoFocus={name === 'name'}
              placeholder={placeholder}
              required={name === 'name'}
              maxLength={name === 'phone' ? 40 : 80}
              value={texts[name]}
              onChange={(event) => setTexts({ ...texts, [name]: event.target.value })}
            />
          </Field>
        ))}
      </Fields>
      <Field label="线索类型" hint="使用逗号分隔，用于后续账号路由。">
        <Input
          placeholder="批发，经销商，样品"
          value={leadTypes}
          onChange={(event) => setLeadTypes(event.target.value)}
        />
      </Field>
      {provider === 'meta' && (
        <Remark>
          账号创建后保持“未配置”，接着在接入设置中绑定 Meta App、WABA、Phone Number ID 和 Access Token。
        </Remark>
      )}
      {create.error && <AlertLine>{create.error.message}</AlertLine>}
    </Modal>
  );
}
