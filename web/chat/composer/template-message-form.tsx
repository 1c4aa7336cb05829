import { useMutation } from '@tanstack/react-query';
import { SendHorizontal } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { Account, Conversation } from '../../../shared/types.ts';
import { apiClient } from '../../api/api-client.ts';
import { isOutcomeUnknown, RepeatableRequest } from '../../api/repeatable-request.ts';
import { outgoingSends } from '../../sending/outgoing-sends.ts';
import { dismissReplaced } from '../../sending/show-sent.ts';
import { Button } from '../../ui/button.tsx';
import { Field, Fields, Input, TextArea } from '../../ui/field.tsx';
import { Modal } from '../../ui/modal.tsx';
import { AlertLine, Remark } from '../../ui/notes.tsx';

interface TemplateMessageFormProps {
  account: Account;
  conversation: Conversation;
  onClose: () => void;
}

/** Sends a text that Meta approved beforehand, with its gaps filled in. */
export function TemplateMessageForm({ account, conversation, onClose }: TemplateMessageFormProps) {
  const [templateName, setTemplateName] = useState('');
  const [languageCode, setLanguageCode] = useState('en_US');
  const [parameters, setParameters] = useState('');
  const [request] = useState(() => new RepeatableRequest());
  const [unanswered] = useState(() => new Set<string>());
  const [refused] = useState(() => new Set<string>());
  const template = {
    templateName: templateName.trim(),
    languageCode: languageCode.trim(),
    bodyParameters: parameters
      .split(/\r?\n/)
      .map((line) => line.trim())
      .filter(Boolean),
  };
  const content = JSON.stringify(template);
  const send = useMutation({
    mutationFn: (clientMessageId: string) =>
      apiClient.sendTemplateMessage(conversation.id, { accountId: account.id, clientMessageId, ...template }),
    onSuccess() {
      unanswered.clear();
      dismissReplaced([account.id, conversation.id], refused);
      onClose();
    },
    onError(error, clientMessageId) {
      if (isOutcomeUnknown(error)) {
        unanswered.add(clientMessageId);
        return;
      }
      // Refused for certain: sent again it is a new message.
      refused.add(clientMessageId);
      request.forget();
    },
  });
  // What is changed or given up then must not leave as it was.
  useEffect(
    () => () => {
      for (const id of unanswered) outgoingSends.outbox(account.id, conversation.id).callOff(id);
      unanswered.clear();
    },
    [account.id, conversation.id, unanswered, content],
  );
  return (
    <Modal
      title="发送 Meta 已审核模板"
      onClose={onClose}
      onSubmit={() => send.mutate(request.idFor(content))}
      actions={
        <>
          <Button onClick={onClose}>取消</Button>
          <Button type="submit" kind="primary" busy={send.isPending}>
            <SendHorizontal />
            发送模板
          </Button>
        </>
      }
    >
      <Remark>仅发送已在 Meta 审核通过的模板；当前入口支持 Body 文本变量，每行对应一个变量。</Remark>
      <Fields>
        <Field label="模板名称">
          <Input
            autoFocus
            name="templateName"
            required
            pattern="[a-z0-9_]+"
            title="只能使用小写字母、数字和下划线"
            placeholder="例如：catalog_follow_up"
            value={templateName}
            onChange={(event) => setTemplateName(event.target.value)}
          />
        </Field>
        <Field label="语言代码">
          <Input
            name="languageCode"
            required
            placeholder="例如：en_US"
            value={languageCode}
            onChange={(event) => setLanguageCode(event.target.value)}
          />
        </Field>
      </Fields>
      <Field label="Body 参数" hint="按模板变量顺序逐行填写；无变量时留空。">
        <TextArea
          rows={5}
          placeholder={'Maria\n2026-03-28'}
          value={parameters}
          onChange={(event) => setParameters(event.target.value)}
        />
      </Field>
      {send.error && <AlertLine>{send.error.message}</AlertLine>}
    </Modal>
  );
}
