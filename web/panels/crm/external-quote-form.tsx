/*
 * Records a quotation made outside the system as a manual note on the customer. The typed text and
 * the Shanghai time become one customer fact, sent with a request id that stays the same while the
 * form is open. A failure leaves the form and its text in place for another try; after success,
 * closing is up to the caller's onSaved.
 */
import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import { apiClient } from '../../api/api-client.ts';
import { fromShanghaiDateTime, toShanghaiDateTime } from '../../format/time-fields.ts';
import { Button } from '../../ui/button.tsx';
import { Field, Input, TextArea } from '../../ui/field.tsx';
import { Modal } from '../../ui/modal.tsx';
import { AlertLine } from '../../ui/notes.tsx';

interface ExternalQuoteFormProps {
  /**
   * This and the next two ids are gathered as the rest of the props and spread into the request,
   * so a further prop not taken out by name would be sent too.
   */
  customerId: string;
  accountId: string;
  conversationId: string;
  onClose: () => void;
  onSaved: () => void;
}

/** Notes a quotation that left by mail or in another way. It is no proof that a document was sent. */
export function ExternalQuoteForm({ onClose, onSaved, ...place }: ExternalQuoteFormProps) {
  const [text, setText] = useState('');
  // Filled in once, on opening: 00:31 UTC appears as 08:31, whatever zone the computer is in.
  const [time, setTime] = useState(() => toShanghaiDateTime(new Date().toISOString()));
  /** Nobody else changes it: however often it is saved, what was typed last counts. */
  const [requestId] = useState(() => crypto.randomUUID());
  const { mutate, isPending, error } = useMutation({
    mutationFn() {
      // The length limit holds for the typed text alone; with the five characters of the prefix
      // the result can reach 4805.
      const result = `外部报价：${text.trim()}`;
      // A time that cannot be converted gives null, which is sent as no time at all.
      const occurredAt = fromShanghaiDateTime(time) ?? undefined;
      return apiClient.addCustomerFact({ ...place, kind: 'manual_note', result, occurredAt, requestId });
    },
    onSuccess: onSaved,
  });
  return (
    <Modal
      title="记录外部报价"
      locked={isPending}
      onClose={onClose}
      onSubmit={mutate}
      actions={
        <Button type="submit" kind="primary" busy={isPending} disabled={!text.trim()}>
          保存报价记录
        </Button>
      }
    >
      <p className="note">记录通过邮件或其他方式发出的报价，供后续核对。此记录不会变成系统单据的发送凭证。</p>
      <Field label="实际报价时间（Asia/Shanghai）">
        <Input type="datetime-local" required value={time} onChange={({ target }) => setTime(target.value)} />
      </Field>
      <Field label="报价来源、编号、币种、单位、数量条件、有效期及资料链接">
        <TextArea
          aria-label="外部报价记录"
          rows={4}
          required
          maxLength={4800}
          placeholder="如：邮件报价 Q-001，USD 3.50/件，500件；资料链接…"
          value={text}
          onChange={({ target }) => setText(target.value)}
        />
      </Field>
      {error && <AlertLine>{error.message}</AlertLine>}
    </Modal>
  );
}
