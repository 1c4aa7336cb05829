import { useInfiniteQuery } from '@tanstack/react-query';
import { useId } from 'react';
import { queries } from '../../../api/query-table.ts';
import { usePolling } from '../../../api/use-polling.ts';
import { formatLocalDateTime } from '../../../format/dates.ts';
import { Button } from '../../../ui/button.tsx';
import { Check } from '../../../ui/check.tsx';
import { FieldGroup } from '../../../ui/field.tsx';
import { LatinText } from '../../../ui/latin-text.tsx';
import { StatusLine } from '../../../ui/notes.tsx';
import { LoadError } from '../../../ui/placeholders.tsx';
import styles from './requirement-message-picker.module.css';

interface RequirementMessagePickerProps {
  place: Parameters<typeof queries.requirementMessages>[0];
  chosen: string | undefined;
  onChoose: (messageId: string) => void;
}

/** The message that a proposed value is taken from. */
export function RequirementMessagePicker({ place, chosen, onChoose }: RequirementMessagePickerProps) {
  const name = useId();
  const messages = useInfiniteQuery({
    ...queries.requirementMessages(place),
    retry: false,
    refetchInterval: usePolling(15_000),
  });
  return (
    <FieldGroup label="来源消息">
      <p className="note">选择现有原消息，并手工填入该字段的候选值；系统不会自动提取。</p>
      {messages.isPending && <StatusLine busy>正在读取消息…</StatusLine>}
      {messages.error && (
        <LoadError
          message={messages.error.message}
          retryLabel="来源消息加载失败 · 重试"
          busy={messages.isFetching}
          onRetry={messages.refetch}
        />
      )}
      <div className={styles.messages}>
        {messages.data?.pages
          .flatMap(({ items }) => items)
          .map(({ id, body, occurredAt }) => (
            <Check key={id} type="radio" name={name} checked={id === chosen} onChange={() => onChoose(id)}>
              {body}
              <span className="note">
                {' '}
                <LatinText text={`${formatLocalDateTime(occurredAt)} · ${id}`} />
              </span>
            </Check>
          ))}
        {messages.hasNextPage && (
          <div>
            <Button size="small" busy={messages.isFetchingNextPage} onClick={() => messages.fetchNextPage()}>
              更早消息
            </Button>
          </div>
        )}
      </div>
    </FieldGroup>
  );
}
