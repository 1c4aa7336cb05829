import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import { type Contact, isE164PhoneNumber } from '../../shared/types.ts';
import { apiClient } from '../api/api-client.ts';
import { refreshCustomerWork } from '../api/refresh.ts';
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
  const [phone, setPhone] = useState(contact.phone);
  const [company, setCompany] = useState(contact.company);
  const save = useMutation({
    mutationFn: () =>
      apiClient.saveContactDetails(contact.id, { phone: phone.trim(), company: company.trim() }),
    async onSuccess() {
      await refreshCustomerWork();
      onClose();
    },
  });
  const isComplete = isE164PhoneNumber(phone.trim());
  return (
    <Modal
      title="补全客户资料"
      locked={save.isPending}
      onClose={onClose}
      onSubmit={save.mutate}
      status={!isComplete && '请填写带国家区号的电话，如 +8613800138000'}
      actions={
        <Button type="submit" kind="primary" busy={save.isPending} disabled={!isComplete}>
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
          value={phone}
          disabled={save.isPending}
          onChange={(event) => setPhone(event.target.value)}
        />
      </Field>
      <Field label="公司名">
        <Input
          aria-label="客户公司名"
          maxLength={200}
          value={company}
          disabled={save.isPending}
          onChange={(event) => setCompany(event.target.value)}
        />
      </Field>
      {save.error && <AlertLine>{save.error.message}</AlertLine>}
    </Modal>
  );
}
