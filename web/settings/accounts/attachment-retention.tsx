import { useMutation, useQuery } from '@tanstack/react-query';
import { type SubmitEvent, useState } from 'react';
import type { MediaRetentionPolicy } from '../../../shared/types.ts';
import { apiClient } from '../../api/api-client.ts';
import { queryClient } from '../../api/query-client.ts';
import { queryKeys } from '../../api/query-keys.ts';
import { queries } from '../../api/query-table.ts';
import { AmountInput } from '../../ui/amount-input.tsx';
import { Button } from '../../ui/button.tsx';
import { Select } from '../../ui/select.tsx';
import styles from './accounts-page.module.css';

export function useMediaRetention() {
  return useQuery(queries.mediaRetention);
}

interface AttachmentRetentionProps {
  onSaved: (text: string) => void;
  onFailed: (text: string) => void;
}

/** How long this computer keeps its copies of the files that customers and the user sent. */
export function AttachmentRetention({ onSaved, onFailed }: AttachmentRetentionProps) {
  const { data: policy } = useMediaRetention();
  const [edited, setEdited] = useState<{ mode?: MediaRetentionPolicy['mode']; days?: number | null }>({});
  const mode = edited.mode ?? policy?.mode ?? 'days';
  const typedDays = edited.days === undefined ? policy?.days || 90 : edited.days;
  const days = mode === 'immediate' ? 0 : Math.min(365, Math.max(1, Math.trunc(typedDays ?? 0)));
  const isChanged = policy !== undefined && (mode !== policy.mode || days !== policy.days);

  const save = useMutation({
    mutationFn: () => apiClient.updateMediaRetention({ mode, days }),
    onSuccess(saved) {
      queryClient.setQueryData(queryKeys.mediaRetention, saved);
      setEdited({});
      onSaved(
        saved.mode === 'immediate'
          ? '附件本地副本将在发送完成后立即清理。'
          : `附件本地副本将保留 ${saved.days} 天。`,
      );
    },
    onError: (error) => onFailed(error.message),
  });

  function submit(event: SubmitEvent) {
    event.preventDefault();
    if (isChanged) save.mutate();
  }

  return (
    <form className={styles.retention} onSubmit={submit}>
      <div className="grow">
        <h3 className="strong">附件保留</h3>
        <p className="note">默认保留 90 天；入站附件需开启按天保留</p>
      </div>
      <Select
        form="filter"
        aria-label="附件保留方式"
        value={mode}
        onChange={(event) => setEdited({ ...edited, mode: event.target.value as typeof mode })}
      >
        <option value="immediate">发送后立即清理</option>
        <option value="days">保留指定天数</option>
      </Select>
      {mode === 'days' && (
        <span className={styles.days}>
          <AmountInput
            aria-label="保留天数"
            unit="天"
            value={typedDays}
            onChange={(typed) => setEdited({ ...edited, days: typed })}
          />
        </span>
      )}
      <Button type="submit" disabled={!isChanged} busy={save.isPending}>
        保存
      </Button>
    </form>
  );
}
