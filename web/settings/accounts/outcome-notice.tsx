import type { ReactNode } from 'react';
import { Button } from '../../ui/button.tsx';
import { Remark } from '../../ui/notes.tsx';

interface OutcomeNoticeProps {
  tone: 'good' | 'bad';
  onRetry?: () => void;
  onClose: () => void;
  children: ReactNode;
}

/** How an action went, until the user has read it. */
export function OutcomeNotice({ tone, onRetry, onClose, children }: OutcomeNoticeProps) {
  return (
    <div role={tone === 'bad' ? 'alert' : 'status'}>
      <Remark tone={tone}>
        <p>{children}</p>
        <div className="row below">
          {onRetry && (
            <Button size="small" onClick={onRetry}>
              重试
            </Button>
          )}
          <Button size="small" kind="plain" onClick={onClose}>
            关闭
          </Button>
        </div>
      </Remark>
    </div>
  );
}
