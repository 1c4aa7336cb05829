import { useState } from 'react';
import type { CrmWorkItem } from '../../../../shared/crm/crm-overview.ts';
import { apiClient } from '../../../api/api-client.ts';
import { refreshCustomerWork } from '../../../api/refresh.ts';
import { RepeatableRequest } from '../../../api/repeatable-request.ts';
import type { ClientStep } from '../../../api/routes/client-panel.ts';
import { useRecordForm } from '../../../editing/use-record-form.ts';
import { Button } from '../../../ui/button.tsx';
import { Field, Input } from '../../../ui/field.tsx';
import { LatinText } from '../../../ui/latin-text.tsx';
import { Modal } from '../../../ui/modal.tsx';
import { AlertLine } from '../../../ui/notes.tsx';
import { TimeInput } from '../../../ui/time-input.tsx';
import { readOpenStep, type ShownStep } from '../open-step.ts';

const timeZone = 'Asia/Shanghai';
const nothingPlanned: ClientStep = { text: '', dueAt: null };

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
  const step = stepOf(row);
  const [request] = useState(() => new RepeatableRequest());
  const { data, edit, submit, busy, error } = useRecordForm({
    stored: isNew ? nothingPlanned : { text: row.nextAction, dueAt: row.dueAt },
    fieldsOf: (planned: ClientStep) => planned,
    read: async () => (isNew || !step ? nothingPlanned : readOpenStep(step)),
    async save(whole, _, changes) {
      if (isNew) await apiClient.createClientTask(conversationOf(row), request.named({ ...whole, timeZone }));
      else if (step?.kind === 'followup') {
        if (!whole.dueAt) throw new Error('请选择改期时间');
        await apiClient.rescheduleFollowup(step.id, whole.dueAt);
      } else if (step) {
        const note = { timeZone, reason: '业务员在总览调整截止时间' };
        await apiClient.updateClientTask(step.conversationId, step.id, changes, note);
      }
    },
    refresh: refreshCustomerWork,
    onSaved,
  });
  const text = data.text.trim();
  return (
    <Modal
      title={isNew ? '设置下一次行动' : '改期'}
      locked={busy}
      onClose={onClose}
      onSubmit={() => submit({ ...data, text })}
      actions={
        <Button type="submit" kind="primary" busy={busy} disabled={!text}>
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
          value={data.text}
          onChange={({ target }) => edit({ text: target.value })}
        />
      </Field>
      <Field label="到期时间（Asia/Shanghai）">
        <TimeInput
          inShanghai
          required={isSuggestion}
          value={data.dueAt}
          onChange={(dueAt) => edit({ dueAt })}
        />
      </Field>
      {error && <AlertLine>{error.message}</AlertLine>}
    </Modal>
  );
}

/** Marks what is to do as done. */
export async function completeWork(row: CrmWorkItem): Promise<void> {
  const step = stepOf(row);
  if (!step) throw new Error('请先打开客户会话');
  await readOpenStep(step);
  if (step.kind === 'followup') await apiClient.updateFollowup(step.id, 'completed');
  else await apiClient.updateClientTask(step.conversationId, step.id, { done: true });
}

function conversationOf({ conversationId }: CrmWorkItem): string {
  if (!conversationId) throw new Error('请先打开客户会话');
  return conversationId;
}

/** What the row asks to be done; nothing where it only says that nothing is planned. */
function stepOf(row: CrmWorkItem): ShownStep | undefined {
  const { kind, taskId: id, nextAction: text } = row;
  if (kind === 'quote' || kind === 'unplanned' || !id) return undefined;
  return { kind, conversationId: conversationOf(row), id, text };
}
