/*
 * Plans, moves or completes the next step of a customer by sending each kind of row to the call
 * that stores it. `stepOf` turns a row into a step, or into undefined where there is none to act
 * on, and both the form and `completeWork` branch on its kind. An existing step goes through
 * `readOpenStep` in both. After a save, customer work is refreshed and the caller is told through
 * `onSaved`.
 */
import { useState } from 'react';
import type { CrmWorkItem } from '../../../../shared/crm/crm-overview.ts';
import { apiClient } from '../../../api/api-client.ts';
import { refreshCustomerWork } from '../../../api/refresh.ts';
import type { ClientStep } from '../../../api/routes/client-panel.ts';
import { NewRecord } from '../../../editing/new-record.ts';
import { useRecordForm } from '../../../editing/use-record-form.ts';
import { Button } from '../../../ui/button.tsx';
import { Field, Input } from '../../../ui/field.tsx';
import { LatinText } from '../../../ui/latin-text.tsx';
import { Modal } from '../../../ui/modal.tsx';
import { AlertLine } from '../../../ui/notes.tsx';
import { TimeInput } from '../../../ui/time-input.tsx';
import { addStep, readOpenStep, type ShownStep, setNextStep } from '../open-step.ts';

const timeZone = 'Asia/Shanghai';
const noConversation = '请先打开客户会话';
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
  // After a completion the row still carries the words of the finished step, so the form must
  // start empty even though `nextAction` is filled.
  const isNew = isAfterCompletion || kind === 'quote' || kind === 'unplanned';
  // The words of a suggestion are not the user's.
  const isSuggestion = !isNew && kind === 'followup';
  const step = stepOf(row);
  // Made once and kept over renders, so a second press after a failed save hands `addStep` the
  // same record, not a new one.
  const [creation] = useState(() => new NewRecord<ClientStep>());
  const { data, edit, submit, busy, error } = useRecordForm({
    stored: isNew ? nothingPlanned : { text: row.nextAction, dueAt: row.dueAt },
    fieldsOf: (planned: ClientStep) => planned,
    read: async () => (isNew || !step ? nothingPlanned : readOpenStep(step)),
    async save(whole, _, changes) {
      // Throws for a row without a conversation before anything is sent.
      const conversationId = conversationOf(row);
      // A row that has no usable step is saved as a new one, whatever its kind.
      if (isNew || !step) {
        await addStep(creation, conversationId, whole, timeZone);
      } else if (step.kind === 'followup') {
        // A suggestion can only be moved, so it needs a time, and just that time is sent; its
        // words are read-only in the form.
        if (!whole.dueAt) throw new Error('请选择改期时间');
        await apiClient.rescheduleFollowup(step.id, whole.dueAt);
      } else if (step.kind === 'client-task') {
        const note = { timeZone, reason: '业务员在总览调整截止时间' };
        await apiClient.updateClientTask(conversationId, step.id, changes, note);
      } else {
        await setNextStep(conversationId, whole);
      }
    },
    refresh: refreshCustomerWork,
    onSaved,
  });
  // Blanks alone become an empty text, which disables saving. The trimmed text is also what gets
  // submitted.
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
  if (!step) throw new Error(noConversation);
  // The result is not used, but a rejection here ends the function before anything is marked as
  // done.
  await readOpenStep(step);
  const { kind, id, conversationId } = step;
  if (kind === 'followup') await apiClient.updateFollowup(id, 'completed');
  else if (kind === 'client-task') await apiClient.updateClientTask(conversationId, id, { done: true });
  else await apiClient.updateConversationWorkflow(conversationId, { nextActionStatus: 'completed' });
}

function conversationOf({ conversationId }: CrmWorkItem): string {
  if (!conversationId) throw new Error(noConversation);
  return conversationId;
}

/** What the row asks to be done; nothing where it only says that nothing is planned. */
function stepOf(row: CrmWorkItem): ShownStep | undefined {
  // The step's id is `taskId`, not the row's own `id`, which the list uses to find and remove
  // rows.
  const { kind, taskId: id, conversationId, nextAction: text } = row;
  // If either id is missing there is no step: `completeWork` then refuses, while the form adds a
  // new one.
  if (kind === 'quote' || kind === 'unplanned' || !id || !conversationId) return undefined;
  return { kind, conversationId, id, text };
}
