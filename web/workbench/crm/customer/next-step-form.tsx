import { useMutation } from '@tanstack/react-query';
import { type Ref, useState } from 'react';
import { salesStages } from '../../../../shared/conversations/sales-stage.ts';
import type { ClientOpportunity } from '../../../../shared/crm/client-panel-inputs.ts';
import type { CrmWorkItem } from '../../../../shared/crm/crm-overview.ts';
import type { CustomerProfile } from '../../../../shared/crm/customer-profile.ts';
import { apiClient } from '../../../api/api-client.ts';
import { refreshCustomerWork } from '../../../api/refresh.ts';
import { formatShanghaiDateTime } from '../../../format/dates.ts';
import { fromShanghaiDateTime, toShanghaiDateTime } from '../../../format/time-fields.ts';
import { Button } from '../../../ui/button.tsx';
import { Field, Fields, Input } from '../../../ui/field.tsx';
import { Fold } from '../../../ui/fold.tsx';
import { LatinText } from '../../../ui/latin-text.tsx';
import { AlertLine, StatusLine } from '../../../ui/notes.tsx';
import { Select } from '../../../ui/select.tsx';

interface NextStepFormProps {
  profile: CustomerProfile;
  contact: CustomerProfile['contacts'][number];
  /** The stage that the user is about to set; nothing while it stays as it is. */
  stage: string | undefined;
  onStage: (stage: string | undefined) => void;
  /** The field of the next step, for buttons that lead to it. */
  nextStepRef: Ref<HTMLInputElement>;
}

/** What the sale to a customer is stuck at, and what comes next. It is saved with the chat of one contact. */
export function NextStepForm({ profile, contact, stage, onStage, nextStepRef }: NextStepFormProps) {
  const { customer, conversations } = profile;
  const conversation = conversations.find(({ contactId }) => contactId === contact.id);
  const ownWork = customer.work.filter(({ conversationId }) => conversationId === conversation?.id);
  const step = ownWork.find(isStep);
  const [blocker, setBlocker] = useState(() => known(ownWork[0]?.blocker));
  const [nextAction, setNextAction] = useState(step?.nextAction ?? '');
  const [due, setDue] = useState(step?.dueAt ? toShanghaiDateTime(step.dueAt) : '');
  const stored = contact.salesProgress.rawSources.contactStageOverride ?? '';
  const isOlderValue = stored !== '' && !salesStages.some((one) => one === stored);

  const save = useMutation({
    async mutationFn() {
      const id = conversation?.id ?? (await apiClient.createContactConversation(contact.id)).id;
      const opportunity: ClientOpportunity = { blocker: blocker.trim() };
      if (stage !== undefined) {
        opportunity.stageOverride = (stage || null) as ClientOpportunity['stageOverride'] & (string | null);
      }
      await apiClient.saveClientOpportunity(id, opportunity);
      const [text, dueAt] = [nextAction.trim(), fromShanghaiDateTime(due)];
      if (step?.kind === 'client-task' && step.taskId) {
        await apiClient.updateClientTask(id, step.taskId, { text, dueAt });
      } else if (text || step) {
        const next = { nextAction: text, dueAt, nextActionStatus: 'pending' } as const;
        await apiClient.updateConversationWorkflow(id, next);
      }
    },
    onSuccess: () => onStage(undefined),
    // The first of the writes may have been taken where the second was refused.
    onSettled: refreshCustomerWork,
  });

  return (
    <Fold
      title={<span className="heading">卡点与下一步</span>}
      summary={<LatinText text={summaryOf(customer.blocker, step ?? customer)} />}
    >
      <form
        className="stack"
        onSubmit={(event) => {
          event.preventDefault();
          save.mutate();
        }}
      >
        <p className="note">保存到 {contact.accountName} 的会话</p>
        <Fields>
          <Field label="人工确认阶段">
            <Select
              value={stage ?? stored}
              onChange={({ target }) => onStage(target.value === stored ? undefined : target.value)}
            >
              <option value="">清除联系人覆盖</option>
              {isOlderValue && <option value={stored}>历史值：{stored}</option>}
              {salesStages.map((one) => (
                <option key={one}>{one}</option>
              ))}
            </Select>
          </Field>
          <Field label="到期时间（Asia/Shanghai）">
            <Input type="datetime-local" value={due} onChange={({ target }) => setDue(target.value)} />
          </Field>
          <Field label="当前卡点" span="all">
            <Input maxLength={300} value={blocker} onChange={({ target }) => setBlocker(target.value)} />
          </Field>
          <Field label="下一步" span="all">
            <Input
              ref={nextStepRef}
              maxLength={300}
              value={nextAction}
              onChange={({ target }) => setNextAction(target.value)}
            />
          </Field>
        </Fields>
        <div>
          <Button
            type="submit"
            busy={save.isPending}
            disabled={step?.kind === 'client-task' && !nextAction.trim()}
          >
            保存卡点与下一步
          </Button>
        </div>
        {save.isSuccess && <StatusLine tone="good">卡点与下一步已保存</StatusLine>}
        {save.error && <AlertLine>{save.error.message}</AlertLine>}
      </form>
    </Fold>
  );
}

export function isStep({ kind }: CrmWorkItem): boolean {
  return kind === 'client-task' || kind === 'workflow';
}

/** The server writes a dash for nothing. */
function known(text: string | undefined): string {
  return text === undefined || text === '—' ? '' : text;
}

function summaryOf(
  blocker: string,
  { nextAction, dueAt }: Pick<CrmWorkItem, 'nextAction' | 'dueAt'>,
): string {
  const due = dueAt ? ` · ${formatShanghaiDateTime(dueAt)}` : '';
  return `卡点：${blocker || '—'} · 下一步：${nextAction || '未设下次行动'}${due}`;
}
