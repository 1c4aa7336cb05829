import { type ReactNode, useEffect } from 'react';
import { outgoingSends } from '../sending/outgoing-sends.ts';
import { StatusLine } from '../ui/notes.tsx';
import { LoadError } from '../ui/placeholders.tsx';
import styles from './send-queue-gate.module.css';
import { useSendQueue } from './use-send-queue.ts';

interface SendQueueGateProps {
  /** False while the server is still starting. */
  active: boolean;
  children: ReactNode;
}

/**
 * Lets the user work only once it is known what the server still has to send: otherwise a message that may have gone
 * out could be written a second time.
 */
export function SendQueueGate({ active, children }: SendQueueGateProps) {
  const { data, isError, refetch } = useSendQueue();
  const isWaiting = active && !data;
  useEffect(() => {
    if (active) outgoingSends.resume();
  }, [active]);
  return (
    <>
      {isWaiting && (
        <main className={styles.waiting}>
          {isError ? (
            <LoadError message="无法读取发送状态，请重试" onRetry={refetch} />
          ) : (
            <StatusLine busy>正在读取发送状态…</StatusLine>
          )}
        </main>
      )}
      <div className={styles.frame} hidden={isWaiting}>
        {children}
      </div>
    </>
  );
}
