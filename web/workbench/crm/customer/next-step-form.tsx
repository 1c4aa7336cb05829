import { type RefObject, useState } from 'react';
import { salesStages } from '../../../../shared/conversations/sales-stage.ts';
import type { ClientOpportunity } from '../../../../shared/crm/client-panel-inputs.ts';
import type { CrmWorkItem } from '../../../../shared/crm/crm-overview.ts';
import type { CustomerProfile } from '../../../../shared/crm/customer-profile.ts';
import { apiClient } from '../../../api/api-client.ts';
import { readCustomer } from '../../../api/read-customer.ts';
import { refreshCustomerWork } from '../../../api/refresh.ts';
import type { ClientStep } from '../../../api/routes/client-panel.ts';
import { partOf } from '../../../editing/merge-changes.ts';
import { NewRecord } from '../../../editing/new-record.ts';
import { useRecordForm } from '../../../editing/use-record-form.ts';
import { formatShanghaiDateTime } from '../../../format/dates.ts';
import { Button } from '../../../ui/button.tsx';
import { Field, Fields, Input } from '../../../ui/field.tsx';
import { Fold } from '../../../ui/fold.tsx';
import { LatinText } from '../../../ui/latin-text.tsx';
import { AlertLine, StatusLine } from '../../../ui/notes.tsx';
import { Select } from '../../../ui/select.tsx';
import { TimeInput } from '../../../ui/time-input.tsx';
import { useUnsavedChangesGuard } from '../../../ui/use-unsaved-changes-guard.ts';
import { addStep, setNextStep } from '../open-step.ts';

type Stage = NonNullable<ClientOpportunity['stageOverride']> | null;

interface NextStepFormProps {
  profile: CustomerProfile;
  contact: CustomerProfile['contacts'][number];
  /** The stage that the user is about to set; nothing while it stays as it is. */
  stage: string | undefined;
  onStage: (stage: string | undefined) => void;
  /** The field of the next step, for buttons that lead to it. */
  nextStepRef: RefObject<HTMLInputElement | null>;
}

/** What the sale to a customer is stuck at, and what comes next. It is saved with the chat of one contact. */
export function NextStepForm({ profile, contact, stage, onStage, nextStepRef }: NextStepFormProps) {
  const { customer, conversations } = profile;
  const conversation = conversations.find(({ contactId }) => contactId === contact.id);
  /** The step that something is typed for, or that it is to be a new one. Another may come first by the time it is saved. */
  const [edited, setEdited] = useState<{ step: CrmWorkItem | undefined }>();
  const workIn = ({ customer: { work } }: CustomerProfile) =>
    work.filter(({ conversationId }) => conversationId === conversation?.id);
  const stepIn = (work: readonly CrmWorkItem[]) =>
    work.find((item) => (edited ? isSameStep(item, edited.step) : isStep(item)));
  const step = stepIn(workIn(profile));

  const [creation] = useState(() => new NewRecord<ClientStep>());
  const { data, dirty, edit, submit, giveUp, busy, isSaved, error } = useRecordForm({
    stored: profile,
    fieldsOf(read: CustomerProfile) {
      const work = workIn(read);
      const { nextAction = '', dueAt = null } = stepIn(work) ?? {};
      const { salesProgress } = read.contacts.find(({ id }) => id === contact.id) ?? contact;
      const stageOverride = (salesProgress.rawSources.contactStageOverride || null) as Stage;
      return { stageOverride, blocker: known(work[0]?.blocker), text: nextAction, dueAt };
    },
    read: () => readCustomer(customer.id),
    async save(whole, latest, changes) {
      const id = conversation?.id ?? (await apiClient.createContactConversation(contact.id)).id;
      const opportunity = partOf(changes, 'stageOverride', 'blocker');
      if (Object.keys(opportunity).length > 0) await apiClient.saveClientOpportunity(id, opportunity);
      const change = partOf(changes, 'text', 'dueAt');
      if (Object.keys(change).length === 0) return;
      const work = workIn(latest);
      const { text, dueAt } = whole;
      const known = stepIn(work);
      if (known && text) await apiClient.updateClientTask(id, known.taskId ?? id, change);
      // What it was typed for is done by now, or was never there, and others are to be done beside it.
      else if (!known && work.some(isStep)) await addStep(creation, id, { text, dueAt });
      else await setNextStep(id, whole);
    },
    // The first of the writes may have been taken where the second was refused.
    refresh: refreshCustomerWork,
    onSaved: startAnew,
  });
  const stored = data.stageOverride ?? '';
  const isUnsaved = dirty || (stage ?? stored) !== stored;
  // Once it is saved nobody waits for the lists, which are still being read again.
  useUnsavedChangesGuard(isUnsaved, isUnsaved && busy, undefined, () => {
    giveUp();
    creation.forget();
    startAnew();
  });
  const isOlderValue = stored !== '' && !salesStages.some((one) => one === stored);

  function startAnew() {
    onStage(undefined);
    setEdited(undefined);
  }

  function editStep(change: Partial<ClientStep>) {
    setEdited(edited ?? { step });
    edit(change);
  }

  return (
    <Fold
      title={<span className="heading">卡点与下一步</span>}
      summary={<LatinText text={summaryOf(customer.blocker, step ?? customer.work.find(isPlanned))} />}
    >
      <form
        className="stack"
        onSubmit={(event) => {
          event.preventDefault();
          submit({
            stageOverride: stage === undefined ? data.stageOverride : ((stage || null) as Stage),
            blocker: data.blocker.trim(),
            text: data.text.trim(),
            dueAt: data.dueAt,
          });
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
            <TimeInput inShanghai value={data.dueAt} onChange={(dueAt) => editStep({ dueAt })} />
          </Field>
          <Field label="当前卡点" span="all">
            <Input
              maxLength={300}
              value={data.blocker}
              onChange={({ target }) => edit({ blocker: target.value })}
            />
          </Field>
          <Field label="下一步" span="all">
            <Input
              ref={nextStepRef}
              maxLength={300}
              // A time alone says nothing of what is to be done.
              required={!step && data.dueAt !== null}
              value={data.text}
              onChange={({ target }) => editStep({ text: target.value })}
            />
          </Field>
        </Fields>
        <div>
          <Button type="submit" busy={busy} disabled={step?.kind === 'client-task' && !data.text.trim()}>
            保存卡点与下一步
          </Button>
        </div>
        {isSaved && <StatusLine tone="good">卡点与下一步已保存</StatusLine>}
        {error && <AlertLine>{error.message}</AlertLine>}
      </form>
    </Fold>
  );
}

export function isStep({ kind }: CrmWorkItem): boolean {
  return kind === 'client-task' || kind === 'workflow';
}

/** A conversation has one step of its own at a time: with other words it is another one. */
function isSameStep(one: CrmWorkItem, other: CrmWorkItem | undefined): boolean {
  return one.id === other?.id && (one.kind !== 'workflow' || one.nextAction === other.nextAction);
}

const isPlanned = ({ kind }: CrmWorkItem) => kind !== 'unplanned';

/** The server writes a dash for nothing. */
function known(text: string | undefined): string {
  return text === undefined || text === '—' ? '' : text;
}

function summaryOf(blocker: string, { nextAction = '', dueAt = null }: Partial<CrmWorkItem> = {}): string {
  const due = dueAt ? ` · ${formatShanghaiDateTime(dueAt)}` : '';
  return `卡点：${blocker || '—'} · 下一步：${nextAction || '未设下次行动'}${due}`;
}
