import { useQuery } from '@tanstack/react-query';
import type { SubmitEvent } from 'react';
import type { MediaRetentionPolicy } from '../../../shared/types.ts';
import { apiClient } from '../../api/api-client.ts';
import { queryClient } from '../../api/query-client.ts';
import { queryKeys } from '../../api/query-keys.ts';
import { queries } from '../../api/query-table.ts';
import { inForm } from '../../editing/merge-changes.ts';
import { useRecordForm } from '../../editing/use-record-form.ts';
import { AmountInput } from '../../ui/amount-input.tsx';
import { Button } from '../../ui/button.tsx';
import { Select } from '../../ui/select.tsx';
import styles from './accounts-page.module.css';

type Retention = Pick<MediaRetentionPolicy, 'mode' | 'days'>;
type TypedRetention = Omit<Retention, 'days'> & { days: number | null };

const usual: MediaRetentionPolicy = { mode: 'days', days: 90, updatedAt: '' };

const retentionOf = ({ mode, days }: Retention): Retention => ({
  mode,
  days: mode === 'immediate' ? 0 : days,
});

const savedText = ({ mode, days }: Retention) =>
  mode === 'immediate' ? '附件本地副本将在发送完成后立即清理。' : `附件本地副本将保留 ${days} 天。`;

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
  const { data, edit, dirty, busy, submitted } = useRecordForm<
    Retention,
    MediaRetentionPolicy,
    TypedRetention
  >({
    stored: policy ?? usual,
    // What is not kept at all has no days: they are there for who goes over to them.
    fieldsOf: ({ mode, days }) => ({ mode, days: days || usual.days }),
    read: apiClient.mediaRetention,
    save: (typed) => apiClient.updateMediaRetention(inForm(typed, retentionOf)),
    show: (saved) => queryClient.setQueryData(queryKeys.mediaRetention, saved),
  });
  const { mode } = data;
  const isChanged = policy !== undefined && dirty;

  function submit(event: SubmitEvent) {
    event.preventDefault();
    if (!isChanged) return;
    const days = Math.min(365, Math.max(1, Math.trunc(data.days ?? 0)));
    submitted({ mode, days }).then(
      ({ fields }) => onSaved(savedText(retentionOf({ ...fields, days: fields.days ?? days }))),
      (error: Error) => onFailed(error.message),
    );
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
        onChange={(event) => edit({ mode: event.target.value as typeof mode })}
      >
        <option value="immediate">发送后立即清理</option>
        <option value="days">保留指定天数</option>
      </Select>
      {mode === 'days' && (
        <span className={styles.days}>
          <AmountInput
            aria-label="保留天数"
            whole
            unit="天"
            value={data.days}
            onChange={(days) => edit({ days })}
          />
        </span>
      )}
      <Button type="submit" disabled={!isChanged} busy={busy}>
        保存
      </Button>
    </form>
  );
}
