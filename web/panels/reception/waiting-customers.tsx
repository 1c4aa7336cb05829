import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import type { ReceptionOverview } from '../../../shared/reception/reception-records.ts';
import { formatLocalDateTime } from '../../format/dates.ts';
import { useOpenConversation } from '../../shell/use-open-conversation.ts';
import { Button, TextButton } from '../../ui/button.tsx';
import { ListRow, RowText } from '../../ui/card.tsx';
import { Fold } from '../../ui/fold.tsx';
import { AlertLine } from '../../ui/notes.tsx';
import { receptionJobStateLabels } from './reception-status.ts';

const SHOWN = 20;

/** Who waits for a person, and was not answered since. */
export function WaitingCustomers({ states }: Pick<ReceptionOverview, 'states'>) {
  const openConversation = useOpenConversation();
  const open = useMutation({ mutationFn: (id: string) => openConversation(id) });
  const [limit, setLimit] = useState(SHOWN);
  const waiting = states.filter(({ isWaiting }) => isWaiting);
  return (
    <section className="stack">
      <h3 className="heading">待人工处理 · {waiting.length}</h3>
      {open.error && <AlertLine>{open.error.message}</AlertLine>}
      {waiting.length === 0 && <p className="note">暂无待处理客户。</p>}
      <div>
        {waiting.slice(0, limit).map(({ conversationId, contactName, takenOver, reason, summary }) => (
          <ListRow key={conversationId}>
            <RowText>
              <span>
                <TextButton disabled={open.isPending} onClick={() => open.mutate(conversationId)}>
                  {contactName || '打开客户会话'}
                </TextButton>
              </span>
              <span className="soft">{takenOver ? '客户有新消息，等待人工回复' : reason}</span>
              {summary && <span className="note two-lines">{summary}</span>}
            </RowText>
          </ListRow>
        ))}
      </div>
      {waiting.length > limit && (
        <div>
          <Button size="small" onClick={() => setLimit(limit * 5)}>
            显示更多 · 还有 {waiting.length - limit} 位
          </Button>
        </div>
      )}
    </section>
  );
}

export function RecentReception({ jobs }: Pick<ReceptionOverview, 'jobs'>) {
  return (
    <Fold title="最近接待记录">
      {jobs.length === 0 && <p className="note">还没有接待记录。</p>}
      {jobs.slice(0, SHOWN).map((job) => (
        <ListRow key={job.id}>
          <RowText>
            <span>
              {job.contactName ?? '客户'} · {receptionJobStateLabels[job.status]} ·{' '}
              <span className="note">{formatLocalDateTime(job.updatedAt)}</span>
            </span>
            <span className="soft">{job.reason}</span>
            {job.summary && <span className="note two-lines">{job.summary}</span>}
          </RowText>
        </ListRow>
      ))}
    </Fold>
  );
}
