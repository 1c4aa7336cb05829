import { useMutation, useQuery } from '@tanstack/react-query';
import { useEffect, useRef } from 'react';
import { documentSummary } from '../../../shared/documents/document-summary.ts';
import type { TradeDocument } from '../../../shared/documents/document-types.ts';
import { apiClient } from '../../api/api-client.ts';
import { queries } from '../../api/query-table.ts';
import { refreshDocuments } from '../../api/refresh.ts';
import { askInPlace, bringIntoSight } from '../../ui/bring-into-sight.ts';
import { Button, ExternalLink } from '../../ui/button.tsx';
import { AlertLine } from '../../ui/notes.tsx';
import styles from './document-editor.module.css';
import { isOutdated, OutdatedNotes, type WaysToMend } from './outdated-notes.tsx';

interface SendConfirmationProps extends WaysToMend {
  document: TradeDocument;
  /** Why it can't be sent now; empty when it can. */
  obstacle: string;
  /** It is being sent, or changed. */
  isBusy: boolean;
  isSending: boolean;
  onBack: () => void;
  onSend: () => void;
}

/** Exactly what the customer gets: the text, and the file behind the link. */
export function SendConfirmation(props: SendConfirmationProps) {
  const { document, obstacle, isBusy, isSending, onBack, onSend, ...ways } = props;
  const { id, number, payload } = document;
  const { data: found, refetch } = useQuery({
    ...queries.outdatedFacts(id),
    retry: false,
    // Every question asks anew.
    gcTime: 0,
  });
  const notes = found && isOutdated(found) ? found : undefined;
  const answers = useRef<HTMLDivElement>(null);
  // The notes come a moment later and push them down.
  useEffect(() => {
    if (notes) bringIntoSight(answers.current);
  }, [notes]);
  const answer = useMutation({ mutationFn: () => refetch() });
  /** Into the chat with the customer's present number. */
  const readdress = useMutation({
    mutationFn: () => apiClient.readdressDocument(id),
    onSuccess: ways.onView,
    onSettled: refreshDocuments,
  });
  const isRunning = isBusy || answer.isPending || readdress.isPending;
  const { typedBuyer = payload.buyer.name } = ways;
  const isBuyerOpen = typedBuyer.trim() !== payload.buyer.name.trim();

  /** The user answers to what they read: what has come up since is shown first. */
  function confirm() {
    answer.mutate(undefined, {
      onSuccess({ data }) {
        if (!data || !isOutdated(data) || data === notes) onSend();
      },
    });
  }

  return (
    <section ref={askInPlace} className={styles.panel} aria-label="客户将看到以下内容">
      <h3 className="heading">客户将看到以下内容</h3>
      <pre className={styles.summary}>{documentSummary(document)}</pre>
      <p>
        <ExternalLink href={apiClient.documentPdfUrl(id)}>{number}.pdf · 查看完整附件</ExternalLink>
      </p>
      {notes && (
        <OutdatedNotes
          document={document}
          outdated={notes}
          busy={isRunning}
          isBuyerOpen={isBuyerOpen}
          onReaddress={readdress.mutate}
          {...ways}
        />
      )}
      {readdress.error && <AlertLine>{readdress.error.message}</AlertLine>}
      <div ref={answers} className="row wrap">
        <Button disabled={isRunning} onClick={onBack}>
          返回检查
        </Button>
        <Button
          kind="primary"
          busy={isSending || answer.isPending}
          disabled={isRunning || obstacle !== '' || isBuyerOpen}
          title={obstacle || undefined}
          onClick={confirm}
        >
          {isSending ? '发送中…' : '确认发送摘要 + PDF'}
        </Button>
        {isBuyerOpen && <p className="note">买方名称已改，还没有写进此单</p>}
      </div>
    </section>
  );
}
