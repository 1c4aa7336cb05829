import { ChevronDown, FileText } from 'lucide-react';
import { useState } from 'react';
import {
  documentTypeNames,
  hasPrices,
  type ListedDocument,
} from '../../../shared/documents/document-types.ts';
import { formatAmount } from '../../../shared/documents/price-format.ts';
import { documentValidity, quotationExpiryMessage } from '../../../shared/documents/validity.ts';
import { apiClient } from '../../api/api-client.ts';
import { Button, ExternalLink } from '../../ui/button.tsx';
import { LatinText } from '../../ui/latin-text.tsx';
import styles from './chat-document-card.module.css';
import { DocumentDeleteRestore } from './document-delete-restore.tsx';
import { DocumentStatusBadge } from './document-status.tsx';
import { useBuyerLabel } from './use-buyer-label.ts';
import type { OpenDocument } from './use-document-window.tsx';

interface ChatDocumentCardProps {
  document: ListedDocument;
  onOpen: OpenDocument;
  /** The invoices, packing lists and contracts that a quotation led to, where a list can show them alone. */
  related?: readonly ListedDocument[] | undefined;
  onRelated?: (quotation: ListedDocument) => void;
}

/** A trade document in short: what it is, how it stands, and where it leads to. */
export function ChatDocumentCard({ document, onOpen, related, onRelated }: ChatDocumentCardProps) {
  const { type, number, revision, payload } = document;
  const [isMoreOpen, setIsMoreOpen] = useState(false);
  const buyer = useBuyerLabel([document])(document);
  const { days, expired, expiring } = documentValidity(document);
  const terms = [...new Set(payload.lines.map(({ incoterm }) => incoterm))].join(' / ');
  const sum = hasPrices(type)
    ? `${payload.currency} ${formatAmount(payload.total, payload.currency)}`
    : `${payload.totalCartons} CTNS · ${payload.totalCbm} CBM`;
  const tone = expired ? 'text-bad' : expiring ? 'text-attention' : '';
  return (
    <article className={styles.card} aria-label={number}>
      <header className="spread">
        <span className="row">
          <FileText />
          {documentTypeNames[type]}
        </span>
        <DocumentStatusBadge document={document} />
      </header>
      <div>
        <h3 className="heading">
          <LatinText text={`${number} · V${revision}`} />
        </h3>
        <p className="row" title={buyer}>
          <span className="clip">
            <LatinText text={buyer} />
          </span>
          <span className="no-wrap">
            <LatinText text={`· ${terms}`} />
          </span>
        </p>
      </div>
      <div>
        <p className="soft">
          <LatinText text={`${payload.lines.length} 项 · ${sum}`} />
        </p>
        <p className={`note ${tone}`}>
          <LatinText
            text={`有效期 ${payload.validUntil} · ${expired ? `已过期 ${-days}` : `剩余 ${days}`} 天`}
          />
        </p>
      </div>
      <footer className="row">
        <Button size="small" onClick={() => onOpen(document)}>
          查看详情
        </Button>
        <Button
          size="small"
          kind="plain"
          aria-expanded={isMoreOpen}
          onClick={() => setIsMoreOpen(!isMoreOpen)}
        >
          更多操作
          <ChevronDown />
        </Button>
      </footer>
      {isMoreOpen && (
        <div className={styles.more}>
          {related && related.length > 0 && (
            <Button size="small" onClick={() => onRelated?.(document)}>
              单据 {related.length}
            </Button>
          )}
          {!document.deletedAt && (
            <NextSteps document={document} onOpen={onOpen} isShort={related !== undefined} />
          )}
          <DocumentDeleteRestore document={document} size="small" />
        </div>
      )}
    </article>
  );
}

interface NextStepsProps {
  document: ListedDocument;
  onOpen: OpenDocument;
  /** In a list that has room for few words. */
  isShort: boolean;
}

function NextSteps({ document, onOpen, isShort }: NextStepsProps) {
  const { id, type, status } = document;
  const expiry = quotationExpiryMessage(document);
  const isQuotation = type === 'QUOTATION';
  return (
    <>
      {expiry ? (
        <Button size="small" disabled title={expiry}>
          查看 PDF
        </Button>
      ) : (
        <ExternalLink form="button" size="small" href={apiClient.documentPdfUrl(id)}>
          查看 PDF
        </ExternalLink>
      )}
      <Button size="small" onClick={() => onOpen(document)}>
        {isShort ? '修改' : '修改 / 查看'}
      </Button>
      {status !== 'void' && (
        <>
          {isQuotation && (
            <Button
              size="small"
              disabled={expiry !== ''}
              title={expiry || undefined}
              onClick={() => onOpen(document, 'PI')}
            >
              {isShort ? '转 PI' : '转形式发票'}
            </Button>
          )}
          {expiry && (
            <Button size="small" kind="primary" onClick={() => onOpen(document, 'RENEWAL')}>
              续报
            </Button>
          )}
          {((isQuotation && !expiry) || type === 'PI') && (
            <Button size="small" onClick={() => onOpen(document, 'PL')}>
              生成装箱单
            </Button>
          )}
          {type === 'PI' && (
            <Button size="small" onClick={() => onOpen(document, 'CONTRACT')}>
              生成合同
            </Button>
          )}
        </>
      )}
    </>
  );
}
