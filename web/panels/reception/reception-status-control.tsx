import { Suspense, useState } from 'react';
import { cutText } from '../../../shared/text.ts';
import type { Account } from '../../../shared/types.ts';
import { Badge } from '../../ui/badge.tsx';
import { Button } from '../../ui/button.tsx';
import { onDemand } from '../../ui/on-demand.tsx';
import { receptionStatus } from './reception-status.ts';
import styles from './reception-status-control.module.css';
import { useChatReception } from './use-reception-overview.ts';

const ReceptionDialog = onDemand(async () => (await import('./reception-dialog.tsx')).ReceptionDialog);

interface ReceptionStatusControlProps {
  account: Account;
  conversationId: string;
}

/** Says in the chat's header what AI reception does for this customer, and leads to the rest. */
export function ReceptionStatusControl({ account, conversationId }: ReceptionStatusControlProps) {
  const [isOpen, setIsOpen] = useState(false);
  const reception = useChatReception(conversationId);
  const { isActive, isOffline, state, job, failure, label, detail } = receptionStatus(
    account,
    conversationId,
    reception,
  );
  const needsPerson = isActive && (state?.paused || state?.needsHuman || failure !== '');
  const isOn = isActive && !state?.paused && !isOffline && !failure;
  const isWaiting = isOn && (job?.status === 'review' || state?.needsHuman);
  const tone = isOn ? (isWaiting ? 'attention' : 'good') : undefined;

  return (
    <div className={styles.control}>
      {needsPerson && (
        <span className={styles.notice} role="status" title={detail}>
          {cutText(detail, 90) || '请查看接待详情'}
        </span>
      )}
      <Button size="small" title={detail || '查看 AI 接待状态与客户摘要'} onClick={() => setIsOpen(true)}>
        <Badge form="plain" tone={tone}>
          {label}
        </Badge>
      </Button>
      {isOpen && (
        <Suspense>
          <ReceptionDialog
            account={account}
            conversationId={conversationId}
            onClose={() => setIsOpen(false)}
          />
        </Suspense>
      )}
    </div>
  );
}
