import type {
  RequirementRecord,
  RequirementSource as Source,
} from '../../../../shared/crm/requirement-state.ts';
import { formatLocalDateTime } from '../../../format/dates.ts';
import { TextButton } from '../../../ui/button.tsx';
import { LatinText } from '../../../ui/latin-text.tsx';

export type OpenSource = (accountId: string, conversationId: string, messageId: string) => void;

interface RequirementSourceProps {
  source: Source;
  /** Why the message can no longer be read. */
  lost: RequirementRecord['sourceStatus'][string] | undefined;
  onSource: OpenSource | undefined;
}

/** Where a value comes from. */
export function RequirementSource({ source, lost, onSource }: RequirementSourceProps) {
  const { accountId, conversationId, messageId, messageBody, messageOccurredAt } = source;
  const origin = source.kind === 'manual' ? '手工确认' : '用户选取消息（非 AI 提取）';
  return (
    <div className="note">
      <p>
        {origin} · 记录时间 {formatLocalDateTime(source.recordedAt)}
      </p>
      <p>
        <LatinText text={`账号 ${accountId} · 会话 ${conversationId}`} />
      </p>
      {lost && <p>来源{lost === 'revoked' ? '已撤回' : '已删除或不可用'} · 人工确认值保留，请复核或更正。</p>}
      {messageId && !lost && (
        <>
          <p>“{messageBody}”</p>
          <p>
            <LatinText text={`原消息 ${messageId}`} />
            {messageOccurredAt && ` · ${formatLocalDateTime(messageOccurredAt)}`}
          </p>
          {onSource && (
            <TextButton onClick={() => onSource(accountId, conversationId, messageId)}>
              打开来源消息
            </TextButton>
          )}
        </>
      )}
    </div>
  );
}
