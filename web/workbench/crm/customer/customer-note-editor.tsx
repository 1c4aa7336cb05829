import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import type { CustomerProfile } from '../../../../shared/crm/customer-profile.ts';
import { apiClient } from '../../../api/api-client.ts';
import { refreshCustomerWork } from '../../../api/refresh.ts';
import { Button } from '../../../ui/button.tsx';
import { Field, Fields, Input } from '../../../ui/field.tsx';
import { Fold } from '../../../ui/fold.tsx';
import { AlertLine, StatusLine } from '../../../ui/notes.tsx';
import { Select } from '../../../ui/select.tsx';

interface CustomerNoteEditorProps extends Pick<CustomerProfile, 'contacts'> {
  contactId: string;
  onContact: (contactId: string) => void;
}

/** What the owner calls the customer, account by account. */
export function CustomerNoteEditor({ contacts, contactId, onContact }: CustomerNoteEditorProps) {
  const contact = contacts.find(({ id }) => id === contactId);
  const [alias, setAlias] = useState(contact?.alias ?? '');
  const save = useMutation({
    mutationFn: () => apiClient.updateContactAlias(contactId, alias.trim()),
    onSuccess: refreshCustomerWork,
  });
  return (
    <Fold title="修改备注" summary={contact?.alias}>
      <form
        className="stack"
        onSubmit={(event) => {
          event.preventDefault();
          save.mutate();
        }}
      >
        <Fields>
          <Field label="备注所属账号">
            <Select
              value={contactId}
              onChange={({ target }) => {
                onContact(target.value);
                setAlias(contacts.find(({ id }) => id === target.value)?.alias ?? '');
                save.reset();
              }}
            >
              {contacts.map(({ id, accountName, name }) => (
                <option key={id} value={id}>
                  {accountName} · {name}
                </option>
              ))}
            </Select>
          </Field>
          <Field label="客户备注">
            <Input
              placeholder={contact?.name}
              value={alias}
              onChange={({ target }) => setAlias(target.value)}
            />
          </Field>
        </Fields>
        <div>
          <Button type="submit" busy={save.isPending}>
            保存备注
          </Button>
        </div>
      </form>
      {save.isSuccess && <StatusLine tone="good">备注已保存</StatusLine>}
      {save.error && <AlertLine>{save.error.message}</AlertLine>}
    </Fold>
  );
}
