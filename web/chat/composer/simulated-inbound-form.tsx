import { useMutation } from '@tanstack/react-query';
import { Send } from 'lucide-react';
import { useState } from 'react';
import type { Account } from '../../../shared/types.ts';
import { apiClient } from '../../api/api-client.ts';
import { Button } from '../../ui/button.tsx';
import { Field, Fields, Input, TextArea } from '../../ui/field.tsx';
import { Modal } from '../../ui/modal.tsx';
import { AlertLine, Remark } from '../../ui/notes.tsx';

interface SimulatedInboundFormProps {
  account: Account;
  onClose: () => void;
}

/** Lets the user of a demo account write as a customer would. */
export function SimulatedInboundForm({ account, onClose }: SimulatedInboundFormProps) {
  const [displayName, setDisplayName] = useState('Sofia Almeida');
  const [phone, setPhone] = useState('+351210550147');
  const [body, setBody] = useState('Can you send the latest catalog?');
  const write = useMutation({ mutationFn: apiClient.simulateInbound, onSuccess: onClose });
  return (
    <Modal
      title="模拟客户发来消息"
      onClose={onClose}
      onSubmit={() => write.mutate({ accountId: account.id, displayName, phone, body })}
      actions={
        <>
          <Button onClick={onClose}>取消</Button>
          <Button type="submit" kind="primary" busy={write.isPending}>
            <Send />
            发送入站消息
          </Button>
        </>
      }
    >
      <Remark>消息将进入真实入库、WebSocket、CRM 建档和翻译流程。</Remark>
      <Fields>
        <Field label="客户名称">
          <Input
            name="displayName"
            required
            value={displayName}
            onChange={(event) => setDisplayName(event.target.value)}
          />
        </Field>
        <Field label="WhatsApp 号码">
          <Input
            name="phone"
            type="tel"
            required
            value={phone}
            onChange={(event) => setPhone(event.target.value)}
          />
        </Field>
      </Fields>
      <Field label="消息内容">
        <TextArea
          name="body"
          rows={4}
          required
          value={body}
          onChange={(event) => setBody(event.target.value)}
        />
      </Field>
      {write.error && <AlertLine>{write.error.message}</AlertLine>}
    </Modal>
  );
}
