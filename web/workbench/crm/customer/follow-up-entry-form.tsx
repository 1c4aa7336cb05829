/*
 * Records a call, meeting or other contact by hand and sends it as a fact about the customer. The
 * fields live in local state, and the account and conversation are looked up from the chosen
 * contact only when the form is saved. Success closes the modal, while a failure leaves it open
 * with the typed text and the message. Either way the customer lists are read again.
 */
import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import type { ManualFollowup } from '../../../../shared/crm/customer-inputs.ts';
import type { CustomerProfile } from '../../../../shared/crm/customer-profile.ts';
import { apiClient } from '../../../api/api-client.ts';
import { refreshCustomerWork } from '../../../api/refresh.ts';
import { fromShanghaiDateTime, toShanghaiDateTime } from '../../../format/time-fields.ts';
import { Button } from '../../../ui/button.tsx';
import { Field, Input, TextArea } from '../../../ui/field.tsx';
import { GuardedModal } from '../../../ui/guarded-modal.tsx';
import { AlertLine } from '../../../ui/notes.tsx';
import { Select } from '../../../ui/select.tsx';

interface FollowUpEntryFormProps {
  profile: CustomerProfile;
  /** With whom it was, unless the user says otherwise. */
  contactId: string;
  onClose: () => void;
}

/** A contact with the customer that no chat shows. */
export function FollowUpEntryForm({ profile, contactId: chosenId, onClose }: FollowUpEntryFormProps) {
  const { customer, contacts, conversations } = profile;
  // The three values offered in the select are those of ManualFollowup; the cast in its onChange
  // relies on the options staying within that type.
  const [kind, setKind] = useState<ManualFollowup['kind']>('call');
  // Set once, when the form opens, and shown as Shanghai time. It doesn't run on while the user
  // types, so it has to be corrected by hand for an earlier contact.
  const [time, setTime] = useState(() => toShanghaiDateTime(new Date().toISOString()));
  // The prop gives only the first value: a later change of it doesn't move the choice in an open
  // form.
  const [contactId, setContactId] = useState(chosenId);
  // Any character, even a space, makes the form dirty, but saving needs more than blanks: '  '
  // guards the modal against closing and still leaves the button disabled.
  const [result, setResult] = useState('');
  /** Nobody else changes it: however often it is saved, what was typed last counts. */
  const [requestId] = useState(() => crypto.randomUUID());
  const save = useMutation({
    mutationFn() {
      // The contact decides where the record belongs. Without a conversation of its own the
      // conversationId is null, and with several the first in the profile is taken. A time that
      // can't be converted leaves occurredAt undefined.
      const followup = {
        customerId: customer.id,
        accountId: contacts.find(({ id }) => id === contactId)?.accountId ?? '',
        conversationId: conversations.find((one) => one.contactId === contactId)?.id ?? null,
        kind,
        result: result.trim(),
        occurredAt: fromShanghaiDateTime(time) ?? undefined,
      };
      // Another try after a failure carries the same requestId, as it lasts as long as the mounted
      // form.
      return apiClient.addCustomerFact({ ...followup, requestId });
    },
    onSuccess: onClose,
    // Runs after a failure too. The void keeps the promise from the mutation, which would
    // otherwise stay pending, with the form locked, until the lists were read.
    onSettled: () => void refreshCustomerWork(),
  });
  return (
    <GuardedModal
      title="补录跟进"
      locked={save.isPending}
      dirty={result !== ''}
      onClose={onClose}
      onSubmit={save.mutate}
      actions={
        <Button type="submit" kind="primary" busy={save.isPending} disabled={!result.trim()}>
          保存跟进
        </Button>
      }
    >
      <fieldset className="stack" disabled={save.isPending}>
        {contacts.length > 1 && (
          <Field label="账号">
            <Select value={contactId} onChange={({ target }) => setContactId(target.value)}>
              {contacts.map(({ id, accountName, name }) => (
                <option key={id} value={id}>
                  {accountName} · {name}
                </option>
              ))}
            </Select>
          </Field>
        )}
        <Field label="方式">
          <Select value={kind} onChange={({ target }) => setKind(target.value as typeof kind)}>
            <option value="call">电话</option>
            <option value="meeting">线下 / 会议</option>
            <option value="manual_note">邮件 / 其他记录</option>
          </Select>
        </Field>
        <Field label="实际发生时间（Asia/Shanghai）">
          <Input
            required
            type="datetime-local"
            value={time}
            onChange={({ target }) => setTime(target.value)}
          />
        </Field>
        <Field label="跟进结果">
          <TextArea
            required
            rows={3}
            maxLength={5000}
            value={result}
            onChange={({ target }) => setResult(target.value)}
          />
        </Field>
      </fieldset>
      {save.error && <AlertLine>{save.error.message}</AlertLine>}
    </GuardedModal>
  );
}
