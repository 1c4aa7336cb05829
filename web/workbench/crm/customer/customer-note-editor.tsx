import type { CustomerProfile } from '../../../../shared/crm/customer-profile.ts';
import { useAliasForm } from '../../../contacts/use-alias-form.ts';
import { requestNavigation } from '../../../shell/use-app-navigation.ts';
import { Button } from '../../../ui/button.tsx';
import { Field, Input } from '../../../ui/field.tsx';
import { Fold } from '../../../ui/fold.tsx';
import { AlertLine, StatusLine } from '../../../ui/notes.tsx';
import { Select } from '../../../ui/select.tsx';
import { useUnsavedChangesGuard } from '../../../ui/use-unsaved-changes-guard.ts';

interface CustomerNoteEditorProps extends Pick<CustomerProfile, 'contacts'> {
  contact: CustomerProfile['contacts'][number];
  onContact: (contactId: string) => void;
}

/** What the owner calls the customer, account by account. */
export function CustomerNoteEditor({ contacts, contact, onContact }: CustomerNoteEditorProps) {
  return (
    <Fold title="修改备注" summary={contact.alias}>
      <div className="stack">
        <Field label="备注所属账号">
          <Select
            value={contact.id}
            // What is typed belongs to the one that was chosen, here and in the steps above.
            onChange={({ target }) => requestNavigation() && onContact(target.value)}
          >
            {contacts.map(({ id, accountName, name }) => (
              <option key={id} value={id}>
                {accountName} · {name}
              </option>
            ))}
          </Select>
        </Field>
        {/* Of its own for each: what was typed, and how its saving goes, belongs to that one. */}
        <NoteForm key={contact.id} contact={contact} />
      </div>
    </Fold>
  );
}

function NoteForm({ contact }: Pick<CustomerNoteEditorProps, 'contact'>) {
  const form = useAliasForm(contact);
  // What is on its way arrives without this form.
  useUnsavedChangesGuard(form.dirty && !form.busy, false, '客户备注', form.giveUp);
  return (
    <form
      className="stack"
      onSubmit={(event) => {
        event.preventDefault();
        form.save();
      }}
    >
      <Field label="客户备注">
        <Input
          placeholder={contact.name}
          value={form.alias}
          onChange={({ target }) => form.type(target.value)}
        />
      </Field>
      <div>
        <Button type="submit" busy={form.busy}>
          保存备注
        </Button>
      </div>
      {form.isSaved && <StatusLine tone="good">备注已保存</StatusLine>}
      {form.error && <AlertLine>{form.error.message}</AlertLine>}
    </form>
  );
}
