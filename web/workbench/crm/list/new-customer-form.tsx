import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import { typedPhone } from '../../../../shared/crm/customer-identity.ts';
import { apiClient } from '../../../api/api-client.ts';
import { useAccounts } from '../../../api/queries.ts';
import { refreshCustomerWork } from '../../../api/refresh.ts';
import { Button } from '../../../ui/button.tsx';
import { Field, Input } from '../../../ui/field.tsx';
import { Modal } from '../../../ui/modal.tsx';
import { AlertLine } from '../../../ui/notes.tsx';
import { Select } from '../../../ui/select.tsx';

interface NewCustomerFormProps {
  /** The account that the list shows. */
  accountId: string | undefined;
  onClose: () => void;
  onCreated: (customerId: string) => void;
}

/** Somebody who has not written yet: the number says who it is. */
export function NewCustomerForm({ accountId, onClose, onCreated }: NewCustomerFormProps) {
  const { data: accounts = [] } = useAccounts();
  const [chosenId, setChosenId] = useState(accountId);
  const [phone, setPhone] = useState('');
  const [name, setName] = useState('');
  const ownerId = chosenId ?? accounts[0]?.id;
  const save = useMutation({
    async mutationFn() {
      const number = typedPhone(phone);
      if (!number) throw new Error('请填写带 + 和国家码的号码，例如 +49 151 23456789');
      const input = { accountId: ownerId ?? '', phone: number };
      return apiClient.createCrmCustomer(name.trim() ? { ...input, name: name.trim() } : input);
    },
    onSuccess({ id }) {
      refreshCustomerWork();
      onCreated(id);
    },
  });
  return (
    <Modal
      title="新建客户"
      locked={save.isPending}
      onClose={onClose}
      onSubmit={save.mutate}
      actions={
        <Button type="submit" kind="primary" busy={save.isPending} disabled={!ownerId || !phone.trim()}>
          保存客户
        </Button>
      }
    >
      <Field label="号码">
        <Input
          required
          type="tel"
          maxLength={100}
          placeholder="+49 151 23456789"
          value={phone}
          onChange={({ target }) => setPhone(target.value)}
        />
      </Field>
      <Field label="姓名（选填）">
        <Input maxLength={200} value={name} onChange={({ target }) => setName(target.value)} />
      </Field>
      <Field label="所属账号">
        <Select value={ownerId} onChange={({ target }) => setChosenId(target.value)}>
          {accounts.map((account) => (
            <option key={account.id} value={account.id}>
              {account.name}
            </option>
          ))}
        </Select>
      </Field>
      {save.error && <AlertLine>{save.error.message}</AlertLine>}
    </Modal>
  );
}
