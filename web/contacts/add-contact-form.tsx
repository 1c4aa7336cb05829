import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import { typedPhone } from '../../shared/crm/customer-identity.ts';
import type { Account, ProvisionedContact } from '../../shared/types.ts';
import { apiClient } from '../api/api-client.ts';
import { Button } from '../ui/button.tsx';
import { Check } from '../ui/check.tsx';
import { Field, Input } from '../ui/field.tsx';
import { Modal } from '../ui/modal.tsx';
import { AlertLine, Remark } from '../ui/notes.tsx';
import { PhoneInput } from './phone-input.tsx';
import { TargetAccountField, useTargetAccount } from './target-account-field.tsx';

interface AddContactFormProps {
  accounts: readonly Account[];
  defaultAccountId: string;
  onClose: () => void;
  onCreated: (created: ProvisionedContact) => void;
}

export function AddContactForm({ accounts, defaultAccountId, onClose, onCreated }: AddContactFormProps) {
  const { accountId, choose } = useTargetAccount(accounts, defaultAccountId);
  const [displayName, setDisplayName] = useState('');
  const [phone, setPhone] = useState('');
  const [createCrmContact, setCreateCrmContact] = useState(false);
  const create = useMutation({ mutationFn: apiClient.createContact, onSuccess: onCreated });
  return (
    <Modal
      title="手动添加 WhatsApp 联系人"
      onClose={onClose}
      onSubmit={() => {
        const input = { displayName, phone: typedPhone(phone) ?? phone, createCrmContact };
        if (accountId) create.mutate({ accountId, ...input });
      }}
      actions={
        <>
          <Button onClick={onClose}>取消</Button>
          <Button type="submit" kind="primary" busy={create.isPending} disabled={!accountId}>
            添加联系人
          </Button>
        </>
      }
    >
      <TargetAccountField label="发送账号" accounts={accounts} accountId={accountId} onChoose={choose} />
      <Field label="联系人姓名">
        <Input
          autoFocus
          required
          maxLength={80}
          placeholder="例如：Maria Keller"
          value={displayName}
          onChange={(event) => setDisplayName(event.target.value)}
        />
      </Field>
      <Field
        label="WhatsApp 号码"
        hint="请填写含国家区号的完整号码，服务器按 E.164 格式校验；通过 WhatsApp Web 关联的账号还会核对该号码是否已注册 WhatsApp。"
      >
        <PhoneInput
          placeholder="例如：+4917139200142"
          value={phone}
          onChange={(event) => setPhone(event.target.value)}
        />
      </Field>
      <Check checked={createCrmContact} onChange={(event) => setCreateCrmContact(event.target.checked)}>
        同时创建或关联 客户档案 联系人
      </Check>
      <Remark>
        重复提交同一账号和号码会更新现有联系人，不会重复创建会话；不同账号可保留各自的渠道身份。
      </Remark>
      {create.error && <AlertLine>{create.error.message}</AlertLine>}
    </Modal>
  );
}
