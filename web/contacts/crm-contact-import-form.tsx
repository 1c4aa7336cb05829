import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import type { Account, CrmContact, ProvisionedContact } from '../../shared/types.ts';
import { apiClient } from '../api/api-client.ts';
import { Button } from '../ui/button.tsx';
import { Field } from '../ui/field.tsx';
import { Modal } from '../ui/modal.tsx';
import { AlertLine, Remark } from '../ui/notes.tsx';
import { Select } from '../ui/select.tsx';
import { TargetAccountField, useTargetAccount } from './target-account-field.tsx';

interface CrmContactImportFormProps {
  accounts: readonly Account[];
  crmContacts: readonly CrmContact[];
  defaultAccountId: string;
  onClose: () => void;
  onImported: (imported: ProvisionedContact) => void;
}

/** Makes an entry of the customer list a contact of an account. */
export function CrmContactImportForm({
  accounts,
  crmContacts,
  defaultAccountId,
  onClose,
  onImported,
}: CrmContactImportFormProps) {
  const { accountId, choose } = useTargetAccount(accounts, defaultAccountId);
  const [crmContactId, setCrmContactId] = useState(crmContacts[0]?.id ?? '');
  const take = useMutation({ mutationFn: apiClient.importCrmContact, onSuccess: onImported });

  return (
    <Modal
      title="从 Velmora CRM 导入联系人"
      onClose={onClose}
      onSubmit={() => accountId && take.mutate({ crmContactId, accountId })}
      actions={
        <>
          <Button onClick={onClose}>取消</Button>
          <Button type="submit" kind="primary" busy={take.isPending} disabled={!accountId}>
            导入联系人
          </Button>
        </>
      }
    >
      <Field label="CRM 联系人">
        <Select required value={crmContactId} onChange={(event) => setCrmContactId(event.target.value)}>
          {crmContacts.map(({ id, name, phone }) => (
            <option key={id} value={id}>
              {name} · {phone}
            </option>
          ))}
        </Select>
      </Field>
      <TargetAccountField
        label="目标 WhatsApp 账号"
        accounts={accounts}
        accountId={accountId}
        onChoose={choose}
      />
      <Remark>
        导入会校验号码并创建账号级渠道身份与会话；CRM 主联系人仍按 E.164 手机号复用，不复制客户档案。
      </Remark>
      {take.error && <AlertLine>{take.error.message}</AlertLine>}
    </Modal>
  );
}
