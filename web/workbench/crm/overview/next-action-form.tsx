import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import type { CrmWorkItem } from '../../../../shared/crm/crm-overview.ts';
import { apiClient } from '../../../api/api-client.ts';
import { refreshCustomerWork } from '../../../api/refresh.ts';
import { RepeatableRequest } from '../../../api/repeatable-request.ts';
import { fromShanghaiDateTime, toShanghaiDateTime } from '../../../format/time-fields.ts';
import { Button } from '../../../ui/button.tsx';
import { Field, Input } from '../../../ui/field.tsx';
import { LatinText } from '../../../ui/latin-text.tsx';
import { Modal } from '../../../ui/modal.tsx';
import { AlertLine } from '../../../ui/notes.tsx';

const timeZone = 'Asia/Shanghai';

interface NextActionFormProps {
  row: CrmWorkItem;
  /** The row was done, and something is to follow. */
  isAfterCompletion: boolean;
  onClose: () => void;
  onSaved: () => void;
}

/** Plans what comes next for a customer, or moves what is planned to another time. */
export function NextActionForm({ row, isAfterCompletion, onClose, onSaved }: NextActionFormProps) {
  const { kind, name, phone } = row;
  const isNew = isAfterCompletion || kind === 'quote' || kind === 'unplanned';
  // The words of a suggestion are not the user's.
  const isSuggestion = !isNew && kind === 'followup';
  const [text, setText] = useState(isNew ? '' : row.nextAction);
  const [due, setDue] = useState(isNew || !row.dueAt ? '' : toShanghaiDateTime(row.dueAt));
  const [request] = useState(() => new RepeatableRequest());
  const save = useMutation({
    async mutationFn() {
      const planned = { text: text.trim(), dueAt: fromShanghaiDateTime(due) };
      await (isNew ? plan(row, request.named(planned)) : reschedule(row, planned));
    },
    onSuccess: onSaved,
    onSettled: refreshCustomerWork,
  });
  return (
    <Modal
      title={isNew ? '设置下一次行动' : '改期'}
      locked={save.isPending}
      onClose={onClose}
      onSubmit={save.mutate}
      actions={
        <Button type="submit" kind="primary" busy={save.isPending} disabled={!text.trim()}>
          保存
        </Button>
      }
    >
      <p className="soft">
        <LatinText text={`${name} · ${phone}`} />
      </p>
      <Field label="下一步">
        <Input
          required
          maxLength={300}
          readOnly={isSuggestion}
          value={text}
          onChange={({ target }) => setText(target.value)}
        />
      </Field>
      <Field label="到期时间（Asia/Shanghai）">
        <Input
          type="datetime-local"
          required={isSuggestion}
          value={due}
          onChange={({ target }) => setDue(target.value)}
        />
      </Field>
      {save.error && <AlertLine>{save.error.message}</AlertLine>}
    </Modal>
  );
}

interface Planned {
  text: string;
  dueAt: string | null;
}

async function plan(row: CrmWorkItem, planned: Planned & { requestId: string }): Promise<void> {
  await apiClient.createClientTask(conversationOf(row), { ...planned, done: false, timeZone });
}

async function reschedule(row: CrmWorkItem, { text, dueAt }: Planned): Promise<void> {
  const { kind, taskId } = row;
  const conversationId = conversationOf(row);
  if (kind === 'client-task' && taskId) {
    const reason = '业务员在总览调整截止时间';
    await apiClient.updateClientTask(conversationId, taskId, { text, dueAt, timeZone, reason });
  } else if (kind === 'followup' && taskId) {
    if (!dueAt) throw new Error('请选择改期时间');
    await apiClient.rescheduleFollowup(taskId, dueAt);
  } else {
    const step = { nextAction: text, dueAt, nextActionStatus: 'pending' } as const;
    await apiClient.updateConversationWorkflow(conversationId, step);
  }
}

/** Marks what is to do as done. */
export async function completeWork(row: CrmWorkItem): Promise<void> {
  const { kind, taskId } = row;
  const conversationId = conversationOf(row);
  if (kind === 'client-task' && taskId) {
    await apiClient.updateClientTask(conversationId, taskId, { done: true });
  } else if (kind === 'followup' && taskId) await apiClient.updateFollowup(taskId, 'completed');
  else await apiClient.updateConversationWorkflow(conversationId, { nextActionStatus: 'completed' });
}

function conversationOf({ conversationId }: CrmWorkItem): string {
  if (!conversationId) throw new Error('请先打开客户会话');
  return conversationId;
}
