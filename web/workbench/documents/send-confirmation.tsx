import { documentSummary } from '../../../shared/documents/document-summary.ts';
import type { TradeDocument } from '../../../shared/documents/document-types.ts';
import { apiClient } from '../../api/api-client.ts';
import { askInPlace } from '../../ui/bring-into-sight.ts';
import { Button, ExternalLink } from '../../ui/button.tsx';
import styles from './document-editor.module.css';

interface SendConfirmationProps {
  document: TradeDocument;
  /** Why it can't be sent now; empty when it can. */
  obstacle: string;
  isSending: boolean;
  onBack: () => void;
  onSend: () => void;
}

/** Exactly what the customer gets: the text, and the file behind the link. */
export function SendConfirmation({ document, obstacle, isSending, onBack, onSend }: SendConfirmationProps) {
  const { id, number } = document;
  return (
    <section ref={askInPlace} className={styles.panel} aria-label="客户将看到以下内容">
      <h3 className="heading">客户将看到以下内容</h3>
      <pre className={styles.summary}>{documentSummary(document)}</pre>
      <p>
        <ExternalLink href={apiClient.documentPdfUrl(id)}>{number}.pdf · 查看完整附件</ExternalLink>
      </p>
      <div className="row wrap">
        <Button disabled={isSending} onClick={onBack}>
          返回检查
        </Button>
        <Button
          kind="primary"
          busy={isSending}
          disabled={obstacle !== ''}
          title={obstacle || undefined}
          onClick={onSend}
        >
          {isSending ? '发送中…' : '确认发送摘要 + PDF'}
        </Button>
      </div>
    </section>
  );
}
