import { useQuery } from '@tanstack/react-query';
import type { HistorySyncSummary, HistoryTasks } from '../../shared/history/history-records.ts';
import type { Conversation } from '../../shared/types.ts';
import { latestFailure } from '../api/latest-failure.ts';
import { queries } from '../api/query-table.ts';
import { formatLocalDateTime } from '../format/dates.ts';
import { Button } from '../ui/button.tsx';
import { Check } from '../ui/check.tsx';
import { FieldGroup } from '../ui/field.tsx';
import { useRowsInSight } from '../ui/lists/use-rows-in-sight.ts';
import { AlertLine, StatusLine } from '../ui/notes.tsx';
import styles from './device-history-section.module.css';
import { phaseLabels, requestLabels } from './history-labels.ts';
import type { DeviceRequests } from './use-device-requests.ts';

interface DeviceHistorySectionProps {
  account: HistoryTasks['accounts'][number] | undefined;
  /** The conversations to choose from are read only while they can be seen. */
  active: boolean;
  requests: DeviceRequests;
}

/** What the phone of an account has handed over, and asking it for more. */
export function DeviceHistorySection({ account, active, requests }: DeviceHistorySectionProps) {
  const { id, name, provider, status, sync = null } = account ?? {};
  const { chosenIds, setChosenIds, request, isRequesting, cancel } = requests;
  const { data: conversations = [] } = useQuery({
    ...queries.conversations(active ? id : undefined),
    select: listedConversations,
  });
  const canRequest = provider === 'whatsapp_web' && status === 'connected' && !isRequesting;
  const error = latestFailure(request, cancel);

  return (
    <section className="stack" aria-label="设备历史任务">
      <h3 className="heading">
        {name ?? '暂无账号'} · {sync ? phaseLabels[sync.phase] : '尚无设备任务'}
      </h3>
      {sync && <SyncFacts sync={sync} conversations={conversations} />}
      <p className="note">
        当前通道：{provider ?? '未知'}。从手机恢复仅适用于已连接的 WhatsApp Web 账号；每次会话请求最多带回 50
        条消息，平台不承诺历史完整；等待设备响应最长 90 秒。
      </p>
      <div>
        <Button
          busy={request.isPending && !request.variables.ids}
          disabled={!canRequest}
          onClick={() => id && request.mutate({ accountId: id })}
        >
          {sync ? '重新尝试账号历史' : '请求账号历史'}
        </Button>
      </div>
      <FieldGroup label="会话范围">
        <ConversationChoices conversations={conversations} chosenIds={chosenIds} onChoose={setChosenIds} />
      </FieldGroup>
      <div className="row wrap">
        <Button
          busy={request.isPending && request.variables.ids !== undefined}
          disabled={!canRequest || chosenIds.length === 0}
          onClick={() => id && request.mutate({ accountId: id, ids: chosenIds })}
        >
          请求所选会话更早记录
        </Button>
        <Button
          busy={cancel.isPending}
          disabled={!sync || sync.cancelled}
          onClick={() => id && cancel.mutate(id)}
        >
          取消设备任务
        </Button>
      </div>
      {request.data && <StatusLine tone="good">{request.data.message || '请求已提交'}</StatusLine>}
      {error && <AlertLine>{error.message}</AlertLine>}
      <p className="note">
        取消保留已保存数据；已提交的渠道请求无法撤回，迟到事件不会恢复已取消任务。再次请求是明确的新任务。
      </p>
    </section>
  );
}

const listedConversations = (all: readonly Conversation[]) =>
  all.filter(({ hiddenAt, archivedAt }) => !hiddenAt && !archivedAt);

interface SyncFactsProps {
  sync: HistorySyncSummary;
  conversations: readonly Conversation[];
}

function SyncFacts({ sync, conversations }: SyncFactsProps) {
  const {
    receivedMessages = '旧任务未统计',
    messages,
    newMessages = '未统计',
    totalMessages = '未知',
  } = sync;
  const { phoneRequest, phoneRequests = phoneRequest ? [phoneRequest] : [] } = sync;
  const { firstMessageAt, lastMessageAt, interruptedAt, missing = [] } = sync;
  const nameOf = (id: string | undefined) =>
    conversations.find((conversation) => conversation.id === id)?.contactName ?? id;
  const problem = sync.error ?? phoneRequest?.message;
  return (
    <div className="stack" data-gap="tight">
      <p>
        已接收：{receivedMessages} · 已保存：{messages} · 本轮新增：{newMessages} · 已有总量：{totalMessages}
      </p>
      <p>
        已保存覆盖：{timeOf(firstMessageAt)} 至 {timeOf(lastMessageAt)}。完整历史总量未知，不显示百分比。
      </p>
      {sync.requireRequestCorrelation && (
        <p className="soft">
          此账号取消过任务，只有能与明确请求对应的数据才恢复；渠道未提供请求标识时保留原数据并提示重试或文件导入。
        </p>
      )}
      {interruptedAt && (
        <p className="soft">
          上次运行在 {timeOf(interruptedAt)} 中断；不会自动重发设备请求。已有恢复数据仅在渠道允许时去重保存。
        </p>
      )}
      {missing.map((text) => (
        <p key={text} className="soft">
          {text}
        </p>
      ))}
      {problem && <p className={sync.error && 'text-bad'}>{problem}</p>}
      <ul className="note">
        {phoneRequests.map(({ id, kind, conversationId, status, message }) => (
          <li key={id}>
            {kind === 'initial' ? '账号历史' : nameOf(conversationId)} · {requestLabels[status]} ·{' '}
            {message || '等待设备事件'}
          </li>
        ))}
      </ul>
    </div>
  );
}

function timeOf(instant: string | null | undefined): string {
  return instant ? formatLocalDateTime(instant) : '未知';
}

interface ConversationChoicesProps {
  conversations: readonly Conversation[];
  chosenIds: readonly string[];
  onChoose: (ids: readonly string[]) => void;
}

function ConversationChoices({ conversations, chosenIds, onChoose }: ConversationChoicesProps) {
  const rows = useRowsInSight({ count: conversations.length, height: 28 });
  if (conversations.length === 0) return <p className="soft">暂无会话</p>;
  return (
    <div className={styles.choices}>
      <ul ref={rows.listRef} style={{ paddingTop: rows.before, paddingBottom: rows.after }}>
        {rows.indexes.map((index) => {
          const conversation = conversations[index];
          if (!conversation) return null;
          const { id, contactName } = conversation;
          return (
            <li key={id} ref={rows.measure} data-index={index}>
              <Check
                checked={chosenIds.includes(id)}
                onChange={(event) =>
                  onChoose(event.target.checked ? [...chosenIds, id] : chosenIds.filter((one) => one !== id))
                }
              >
                {contactName}
              </Check>
            </li>
          );
        })}
      </ul>
    </div>
  );
}
