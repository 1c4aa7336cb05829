import { useState } from 'react';
import { ownTimeZone } from '../../../shared/own-time-zone.ts';
import { apiClient } from '../../api/api-client.ts';
import { refreshCustomerWork } from '../../api/refresh.ts';
import type { ClientStep } from '../../api/routes/client-panel.ts';
import { NewRecord } from '../../editing/new-record.ts';
import { useRecordForm } from '../../editing/use-record-form.ts';
import { Button } from '../../ui/button.tsx';
import { Field, Input } from '../../ui/field.tsx';
import { Modal } from '../../ui/modal.tsx';
import { AlertLine } from '../../ui/notes.tsx';
import { TimeInput } from '../../ui/time-input.tsx';
import { addStep } from '../../workbench/crm/open-step.ts';
import type { PanelTask } from './client-facts.ts';
import type { Client } from './use-client-panel.ts';

interface TaskDueDialogProps {
  client: Client;
  /** Null for a new one. */
  task: PanelTask | null;
  onClose: () => void;
}

const newTask: ClientStep = { text: '跟进客户', dueAt: null };

/** Says when something is to be done. */
export function TaskDueDialog({ client, task, onClose }: TaskDueDialogProps) {
  const { id: conversationId } = client.conversation;
  const [creation] = useState(() => new NewRecord<ClientStep>());
  const known = client.snapshot?.tasks.find(({ id }) => id === task?.id);
  const { data, edit, submit, busy, error } = useRecordForm({
    stored: known ?? task ?? newTask,
    fieldsOf: ({ text, dueAt }: ClientStep) => ({ text, dueAt }),
    read: async () => (task ? client.readTask(task) : newTask),
    async save(whole, _, changes) {
      const timeZone = ownTimeZone();
      client.show(
        task
          ? await apiClient.updateClientTask(conversationId, task.id, changes, { timeZone })
          : await addStep(creation, conversationId, whole, timeZone),
      );
    },
    refresh: refreshCustomerWork,
    onSaved: onClose,
  });
  const text = data.text.trim();

  return (
    <Modal
      title="设置待办到期时间"
      width="small"
      locked={busy}
      onClose={onClose}
      onSubmit={() => submit({ ...data, text })}
      actions={
        <>
          <Button disabled={busy} onClick={onClose}>
            取消
          </Button>
          <Button type="submit" kind="primary" busy={busy} disabled={!text || !data.dueAt}>
            {busy ? '保存中…' : '保存到期时间'}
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
          value={data.text}
          onChange={({ target }) => edit({ text: target.value })}
        />
      </Field>
      <Field label="到期时间">
        <TimeInput
          aria-label="客户提醒时间"
          required
          value={data.dueAt}
          onChange={(dueAt) => edit({ dueAt })}
        />
      </Field>
      {error && <AlertLine>{error.message}</AlertLine>}
    </Modal>
  );
}
