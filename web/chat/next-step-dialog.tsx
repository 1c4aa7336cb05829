import { useState } from 'react';
import type { WorkflowPatch } from '../../shared/conversations/conversation-inputs.ts';
import type { Conversation, Message } from '../../shared/types.ts';
import { fromLocalDateTime, toLocalDateTime } from '../format/time-fields.ts';
import { Button } from '../ui/button.tsx';
import { Field, Input, TextArea } from '../ui/field.tsx';
import { Modal } from '../ui/modal.tsx';
import { AlertLine } from '../ui/notes.tsx';

const ACTION_LIMIT = 1000;

interface NextStepDialogProps {
  message: Message;
  conversation: Conversation;
  pending: boolean;
  error: string | undefined;
  onSave: (step: WorkflowPatch) => void;
  onClose: () => void;
}

/** Makes a message the next thing to do for its customer. */
export function NextStepDialog({
  message,
  conversation,
  pending,
  error,
  onSave,
  onClose,
}: NextStepDialogProps) {
  const [action, setAction] = useState(message.body.slice(0, ACTION_LIMIT));
  // The time of a step that is finished, here or in another window, would make the new one late at once.
  const isStepOpen = conversation.nextActionStatus === 'pending';
  const [typedDue, setDue] = useState<string>();
  const due = typedDue ?? toLocalDateTime(isStepOpen ? conversation.dueAt : null);
  const nextAction = action.trim();
  return (
    <Modal
      title="设为下一步"
      locked={pending}
      onClose={onClose}
      onSubmit={() => onSave({ nextAction, dueAt: fromLocalDateTime(due), nextActionStatus: 'pending' })}
      actions={
        <>
          <Button disabled={pending} onClick={onClose}>
            取消
          </Button>
          <Button type="submit" kind="primary" busy={pending} disabled={!nextAction}>
            保存下一步
          </Button>
        </>
      }
    >
      <Field label="下一步行动">
        <TextArea
          autoFocus
          dir="auto"
          aria-label="从消息设置下一步"
          rows={4}
          required
          maxLength={ACTION_LIMIT}
          value={action}
          onChange={(event) => setAction(event.target.value)}
        />
      </Field>
      <Field label="提醒时间">
        <Input
          type="datetime-local"
          aria-label="从消息设置提醒时间"
          value={due}
          onChange={(event) => setDue(event.target.value)}
        />
      </Field>
      {error && <AlertLine>{error}</AlertLine>}
    </Modal>
  );
}
