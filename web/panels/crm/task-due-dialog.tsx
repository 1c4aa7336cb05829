import { useState } from 'react';
import { apiClient } from '../../api/api-client.ts';
import { RepeatableRequest } from '../../api/repeatable-request.ts';
import { fromLocalDateTime, toLocalDateTime } from '../../format/time-fields.ts';
import { Button } from '../../ui/button.tsx';
import { Field, Input } from '../../ui/field.tsx';
import { Modal } from '../../ui/modal.tsx';
import { AlertLine } from '../../ui/notes.tsx';
import type { PanelTask } from './client-facts.ts';
import type { Client } from './use-client-panel.ts';

interface TaskDueDialogProps {
  client: Client;
  /** Null for a new one. */
  task: PanelTask | null;
  onClose: () => void;
}

/** Says when something is to be done. */
export function TaskDueDialog({ client, task, onClose }: TaskDueDialogProps) {
  const { conversation, saving, isSaving, save } = client;
  const [text, setText] = useState(task?.text ?? '跟进客户');
  const [due, setDue] = useState(toLocalDateTime(task?.dueAt));
  const [isSent, setIsSent] = useState(false);
  const [request] = useState(() => new RepeatableRequest());

  function submit() {
    setIsSent(true);
    const { timeZone } = Intl.DateTimeFormat().resolvedOptions();
    const input = { text: text.trim(), done: false, dueAt: fromLocalDateTime(due), timeZone };
    save(
      () =>
        task
          ? apiClient.updateClientTask(conversation.id, task.id, input)
          : apiClient.createClientTask(conversation.id, request.named(input)),
      onClose,
    );
  }

  return (
    <Modal
      title="设置待办到期时间"
      width="small"
      locked={isSaving}
      onClose={onClose}
      onSubmit={submit}
      actions={
        <>
          <Button disabled={isSaving} onClick={onClose}>
            取消
          </Button>
          <Button type="submit" kind="primary" busy={isSaving} disabled={!text.trim() || !due}>
            {isSaving ? '保存中…' : '保存到期时间'}
          </Button>
        </>
      }
    >
      <p className="note">
        到期任务在聊天待办入口、客户面板和客户总览显示。托盘或关闭页面时不保证系统弹窗，请按需设置系统日历提醒。
      </p>
      <Field label="待办内容">
        <Input
          aria-label="提醒待办内容"
          required
          maxLength={300}
          value={text}
          onChange={({ target }) => setText(target.value)}
        />
      </Field>
      <Field label="到期时间">
        <Input
          type="datetime-local"
          aria-label="客户提醒时间"
          required
          value={due}
          onChange={({ target }) => setDue(target.value)}
        />
      </Field>
      {isSent && saving.error && <AlertLine>{saving.error.message}</AlertLine>}
    </Modal>
  );
}
