import { type ReactNode, useEffect, useEffectEvent } from 'react';
import { Button } from '../../ui/button.tsx';
import { Remark } from '../../ui/notes.tsx';

interface OutcomeNoticeProps {
  tone: 'good' | 'bad';
  onRetry?: () => void;
  onClose: () => void;
  children: ReactNode;
}

let closeLast: (() => void) | undefined;

/** How an action went, until the user has read it or done something else. */
export function OutcomeNotice({ tone, onRetry, onClose, children }: OutcomeNoticeProps) {
  const close = useEffectEvent(onClose);
  useEffect(() => {
    const closeThis = () => close();
    closeLast?.();
    closeLast = closeThis;
    return () => {
      if (closeLast === closeThis) closeLast = undefined;
    };
  }, []);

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
