/*
 * Gathers the state of the sale from the conversation, the client snapshot, the analysis and the
 * AI draft, and shows it as a list of facts above the fields that change it. Writes go through the
 * client's save and end, whose isSaving locks the controls here. The blocker is the exception in
 * how it is written: it is typed over time, so it is merged with what is stored at the moment of
 * saving. The other fields are sent as soon as they are chosen.
 */
import { useQuery } from '@tanstack/react-query';
import type { ReactNode } from 'react';
import { salesStages } from '../../../shared/conversations/sales-stage.ts';
import type { ClientOpportunity } from '../../../shared/crm/client-panel-inputs.ts';
import { type CustomerKind, customerKindLabels } from '../../../shared/crm/crm-workflow.ts';
import type { Message } from '../../../shared/types.ts';
import { apiClient } from '../../api/api-client.ts';
import { queries } from '../../api/query-table.ts';
import { usePolling } from '../../api/use-polling.ts';
import { ChangedElsewhere, overLatest, type TypedText } from '../../editing/merge-changes.ts';
import { Badge } from '../../ui/badge.tsx';
import { Button, TextButton } from '../../ui/button.tsx';
import { Field, Input } from '../../ui/field.tsx';
import { Fold } from '../../ui/fold.tsx';
import { LatinText } from '../../ui/latin-text.tsx';
import { Select } from '../../ui/select.tsx';
import { useNowTicker } from '../../ui/use-now-ticker.ts';
import { isLate, lastContact, openTasks, progressText, timeText, type UnsavedNotes } from './client-facts.ts';
import styles from './client-panel.module.css';
import { ConversationFindings } from './conversation-findings.tsx';
import type { Client } from './use-client-panel.ts';

interface OverviewTabProps {
  client: Client;
  messages: readonly Message[];
  onMessage: (messageId: string) => void;
  /** What is typed and not saved yet. */
  blocker: UnsavedNotes['blocker'];
  onBlocker: (blocker: UnsavedNotes['blocker']) => void;
}

export function OverviewTab({ client, messages, onMessage, blocker, onBlocker }: OverviewTabProps) {
  const { conversation, snapshot, isSaving, save, end } = client;
  const { id, nextAction, isStepSuggested } = conversation;
  // A new time each minute renders the tab again, so a due date turns late on screen without any
  // new data.
  const now = useNowTicker(60_000);
  // Asked again every 30 seconds at most, as usePolling allows, and passed on whole to the
  // findings below.
  const intelligence = useQuery({ ...queries.intelligence(id), refetchInterval: usePolling(30_000) });
  // Needed only for its stage, one of the four sources of the sales progress.
  const draft = useQuery(queries.aiDraft(id));
  const workflow = intelligence.data?.workflow;
  // Opening the chat may have brought it about, after the chats were listed.
  const suggestion = isStepSuggested || !nextAction ? workflow?.nextAction : '';
  // One message decides the contact time, whose turn it is and the badge, so the three agree.
  const last = lastContact(messages);
  // Only the first open task is shown. The conversation's own step is appended last, so with tasks
  // A and B open A is shown, and the step appears only when no task is open. Its id is the
  // conversation's, so completing it sends that id in place of a task's.
  const [next] = snapshot ? openTasks(conversation, snapshot.tasks) : [];
  // The order here is the order on screen, and the label serves as the React key, so it has to be
  // unique.
  const facts: [label: string, value: ReactNode][] = [
    ['负责人', '当前账号业务员'],
    ['最近有效互动', last ? timeText(last.occurredAt) : '未记录；历史覆盖未知'],
    [
      '下一步',
      next ? (
        <>
          <LatinText text={next.text} />{' '}
          <TextButton
            disabled={isSaving}
            aria-label={`完成下一步 ${next.text}`}
            onClick={() => end(next, () => apiClient.updateClientTask(id, next.id, { done: true }))}
          >
            完成
          </TextButton>
        </>
      ) : suggestion ? (
        `建议：${suggestion}`
      ) : (
        '未设置'
      ),
    ],
    [
      '截止',
      next?.dueAt ? (
        <span className={isLate(next, now) ? 'text-bad' : undefined}>{timeText(next.dueAt)}</span>
      ) : (
        '未设置'
      ),
    ],
    [
      '销售进展',
      progressText(snapshot, {
        contactStageOverride: snapshot?.stageOverride,
        conversationStageOverride: conversation.stageOverride,
        ruleStage: workflow?.stageSource === 'rules' ? workflow.stage : null,
        aiStage: draft.data?.result?.stage,
      }),
    ],
    ['沟通', `${whoseTurn(last)} · 历史覆盖未知，不计算客户沉默`],
  ];

  // Saves the blocker by comparing three values: the text typed, the text stored when typing
  // began, and the text stored now. If '' was stored at the start and still is, there is nothing
  // to reconcile and the new text goes out.
  async function saveBlocker({ text, before }: TypedText) {
    // Fetched afresh, as the snapshot on screen may be old, and outside the try, because the catch
    // needs it.
    const latest = await apiClient.clientPanel(id);
    try {
      const { whole } = overLatest(
        { blocker: text.trim() },
        { blocker: before },
        { blocker: latest.blocker },
      );
      // The await matters: without it a rejected save would pass by the catch below.
      return await apiClient.saveClientOpportunity(id, whole);
    } catch (error) {
      // The typed text is kept, and the value now stored becomes the new starting point, so
      // another press of Save is compared with that one.
      if (error instanceof ChangedElsewhere) onBlocker({ text, before: latest.blocker });
      // Thrown on so that save learns of the failure and it is not taken for a success.
      throw error;
    }
  }

  return (
    <>
      {last?.direction === 'inbound' && (
        <p>
          <Badge tone="attention">客户等我回复</Badge>
        </p>
      )}
      <Field label="分类" hint={snapshot?.classification.reason}>
        <Select
          aria-label="客户分类"
          value={snapshot?.classification.kind ?? 'uncertain'}
          disabled={!snapshot || isSaving}
          onChange={({ target }) => {
            // Read now: the field shows what is stored until the answer is there.
            const kind = target.value as CustomerKind;
            save(() => apiClient.classifyClient(id, kind));
          }}
        >
          {Object.entries(customerKindLabels).map(([kind, label]) => (
            <option key={kind} value={kind}>
              {label}
            </option>
          ))}
        </Select>
      </Field>
      <dl className={styles.facts}>
        {facts.map(([label, value]) => (
          <div key={label}>
            <dt>{label}</dt>
            <dd>{value}</dd>
          </div>
        ))}
      </dl>
      <Fold title="修改阶段与详细信息">
        <StageSelect client={client} />
        <form
          className="stack"
          onSubmit={(event) => {
            event.preventDefault();
            // Undefined means nothing was typed. An empty text is a change like any other: it
            // clears the blocker.
            if (blocker === undefined) return;
            save(
              () => saveBlocker(blocker),
              () => onBlocker(undefined),
            );
          }}
        >
          <Field label="卡点">
            <Input
              aria-label="商机卡点"
              maxLength={300}
              placeholder="例如：等待确认包装"
              value={blocker?.text ?? snapshot?.blocker ?? ''}
              onChange={({ target }) =>
                onBlocker({ text: target.value, before: blocker?.before ?? snapshot?.blocker ?? '' })
              }
            />
          </Field>
          <div>
            <Button type="submit" size="small" disabled={blocker === undefined || isSaving}>
              保存
            </Button>
          </div>
        </form>
      </Fold>
      <ConversationFindings conversationId={id} intelligence={intelligence} onMessage={onMessage} />
    </>
  );
}

/**
 * Judges by the direction of the last real message. Having none is said openly and not taken as
 * waiting for the customer.
 */
function whoseTurn(last: Message | undefined): string {
  if (!last) return '互动记录不足 / 需人工核对';
  return last.direction === 'inbound' ? '待我回复' : '等待客户';
}

/**
 * Sets the stage by hand. The request holds the stage alone, so a blocker still being typed is not
 * touched.
 */
function StageSelect({ client: { conversation, snapshot, isSaving, save } }: { client: Client }) {
  // The empty string stands for no manual stage and selects the first option.
  const stored = snapshot?.stageOverride ?? '';
  // A stored stage that is no longer in the list gets an option of its own; otherwise the select
  // would have none to match its value.
  const isOld = stored !== '' && !salesStages.some((stage) => stage === stored);
  return (
    <Field label="销售阶段（人工设置）">
      <Select
        aria-label="商机阶段"
        value={stored}
        disabled={!snapshot || isSaving}
        onChange={({ target }) => {
          // The first option's empty value becomes null, which takes the manual stage back. The
          // cast is for the compiler, to which the value of a select is just a string.
          const stageOverride = (target.value || null) as NonNullable<
            ClientOpportunity['stageOverride']
          > | null;
          save(() => apiClient.saveClientOpportunity(conversation.id, { stageOverride }));
        }}
      >
        <option value="">使用会话阶段（撤销本次人工设置）</option>
        {isOld && <option value={stored}>历史值：{stored}</option>}
        {salesStages.map((stage) => (
          <option key={stage}>{stage}</option>
        ))}
      </Select>
    </Field>
  );
}
