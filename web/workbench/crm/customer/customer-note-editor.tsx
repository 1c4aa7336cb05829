import type { CustomerProfile } from '../../../../shared/crm/customer-profile.ts';
import { useAliasForm } from '../../../contacts/use-alias-form.ts';
import { Button } from '../../../ui/button.tsx';
import { Field, Fields, Input } from '../../../ui/field.tsx';
import { Fold } from '../../../ui/fold.tsx';
import { AlertLine, StatusLine } from '../../../ui/notes.tsx';
import { Select } from '../../../ui/select.tsx';

interface CustomerNoteEditorProps extends Pick<CustomerProfile, 'contacts'> {
  contact: CustomerProfile['contacts'][number];
  onContact: (contactId: string) => void;
}

/** What the owner calls the customer, account by account. */
export function CustomerNoteEditor({ contacts, contact, onContact }: CustomerNoteEditorProps) {
  const form = useAliasForm(contact);
  return (
    <Fold title="修改备注" summary={contact.alias}>
      <form
        className="stack"
        onSubmit={(event) => {
          event.preventDefault();
          form.save();
        }}
      >
        <Fields>
          <Field label="备注所属账号">
            <Select
              value={contact.id}
              onChange={({ target }) => {
                // What was typed is the name of the other one.
                form.giveUp();
                onContact(target.value);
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
              placeholder={contact.name}
              value={form.alias}
              onChange={({ target }) => form.type(target.value)}
            />
          </Field>
        </Fields>
        <div>
          <Button type="submit" busy={form.busy}>
            保存备注
          </Button>
        </div>
      </form>
      {form.isSaved && <StatusLine tone="good">备注已保存</StatusLine>}
      {form.error && <AlertLine>{form.error.message}</AlertLine>}
    </Fold>
  );
}
