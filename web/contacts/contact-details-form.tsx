import { typedPhone } from '../../shared/crm/customer-identity.ts';
import type { Contact } from '../../shared/types.ts';
import { apiClient } from '../api/api-client.ts';
import { refreshCustomerWork } from '../api/refresh.ts';
import { useRecordForm } from '../editing/use-record-form.ts';
import { Button } from '../ui/button.tsx';
import { Field, Input } from '../ui/field.tsx';
import { LatinText } from '../ui/latin-text.tsx';
import { Modal } from '../ui/modal.tsx';
import { AlertLine } from '../ui/notes.tsx';

interface ContactDetailsFormProps {
  contact: Contact;
  onClose: () => void;
}

/** Fills in what the channel doesn't tell of a contact. */
export function ContactDetailsForm({ contact, onClose }: ContactDetailsFormProps) {
  const { data, edit, submit, busy, error } = useRecordForm({
    stored: contact,
    fieldsOf: ({ phone, company }: Contact) => ({ phone, company }),
    read: () => apiClient.contact(contact.id),
    save: (details) => apiClient.saveContactDetails(contact.id, details),
    refresh: refreshCustomerWork,
    onSaved: onClose,
  });
  const phone = typedPhone(data.phone);
  return (
    <Modal
      title="补全客户资料"
      locked={busy}
      onClose={onClose}
      onSubmit={() => phone && submit({ phone, company: data.company.trim() })}
      status={!phone && '请填写带国家区号的电话，如 +8613800138000'}
      actions={
        <Button type="submit" kind="primary" busy={busy} disabled={!phone}>
          保存客户资料
        </Button>
      }
    >
      <p className="soft">
        <LatinText text={contact.alias || contact.displayName} /> · 只修改资料，WhatsApp 会话标识保持原样。
      </p>
      <Field label="电话">
        <Input
          autoFocus
          type="tel"
          aria-label="客户电话"
          placeholder="+8613800138000"
          value={data.phone}
          disabled={busy}
          onChange={(event) => edit({ phone: event.target.value })}
        />
      </Field>
      <Field label="公司名">
        <Input
          aria-label="客户公司名"
          maxLength={200}
          value={data.company}
          disabled={busy}
          onChange={(event) => edit({ company: event.target.value })}
        />
      </Field>
      {error && <AlertLine>{error.message}</AlertLine>}
    </Modal>
  );
}
