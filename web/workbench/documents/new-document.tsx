import { useQuery } from '@tanstack/react-query';
import { type ReactNode, Suspense, useState } from 'react';
import {
  type ConvertedType,
  type DocumentType,
  documentTypeNames,
  isConvertible,
  type ListedDocument,
} from '../../../shared/documents/document-types.ts';
import { formatAmount } from '../../../shared/documents/price-format.ts';
import { isExpiredQuotation } from '../../../shared/documents/validity.ts';
import { queries } from '../../api/query-table.ts';
import { Button } from '../../ui/button.tsx';
import { Card, ListRow, RowText } from '../../ui/card.tsx';
import { Field } from '../../ui/field.tsx';
import { LatinText } from '../../ui/latin-text.tsx';
import { Modal } from '../../ui/modal.tsx';
import { StatusLine } from '../../ui/notes.tsx';
import { onDemand } from '../../ui/on-demand.tsx';
import { LoadError } from '../../ui/placeholders.tsx';
import { Segments } from '../../ui/segments.tsx';
import { Select } from '../../ui/select.tsx';
import type { QuotationAims } from '../quotation/editor/new-quotation.tsx';
import { documentCustomers } from './document-groups.ts';
import { type BuyerLabel, useBuyerLabel } from './use-buyer-label.ts';
import { StoredDocument } from './use-document-window.tsx';

const NewQuotation = onDemand(
  async () => (await import('../quotation/editor/new-quotation.tsx')).NewQuotation,
);

interface NewDocumentProps {
  /** For this customer alone. */
  conversationId?: string;
  /** A quotation that was begun, to go on with. */
  initialDraftId?: string;
  onClose: () => void;
}

const sourceNames: Record<ConvertedType, string> = { PI: '报价单', PL: '报价单或 PI', CONTRACT: ' PI' };

/** Starts a document: a quotation from products, all others from a document that there is. Ends with the document open. */
export function NewDocument({ conversationId, initialDraftId, onClose }: NewDocumentProps) {
  const [type, setType] = useState<DocumentType | undefined>(initialDraftId ? 'QUOTATION' : undefined);
  const [quotation, setQuotation] = useState<QuotationAims | undefined>(
    initialDraftId ? { initialDraftId } : undefined,
  );
  const [source, setSource] = useState<ListedDocument>();

  if (quotation) {
    return (
      <Suspense fallback={<StatusLine busy>正在打开报价面板…</StatusLine>}>
        <NewQuotation
          {...quotation}
          conversationId={conversationId}
          onClose={onClose}
          onCreated={(created) => {
            setQuotation(undefined);
            setSource(created);
          }}
        />
      </Suspense>
    );
  }
  if (source && type) {
    return (
      <StoredDocument document={source} type={type === 'QUOTATION' ? undefined : type} onClose={onClose} />
    );
  }
  return (
    <Modal title="新建单据" width="large" onClose={onClose}>
      <p className="soft">请选择单据类型；PI、装箱单和合同会从已有单据带入客户、产品与价格。</p>
      <div>
        <Segments
          label="单据类型"
          value={type ?? ''}
          options={Object.entries(documentTypeNames).map(([value, label]) => ({ value, label }))}
          onChange={(chosen) => {
            setType(chosen as DocumentType);
            if (chosen === 'QUOTATION') setQuotation({});
          }}
        />
      </div>
      {type && type !== 'QUOTATION' && (
        <SourceChoice
          type={type}
          conversationId={conversationId}
          onChoose={setSource}
          onRenew={(expired) => setQuotation({ sourceDocumentId: expired.id, isRenewal: true })}
          actions={
            type === 'CONTRACT' ? (
              <Button onClick={() => setType('PI')}>先由报价生成 PI</Button>
            ) : (
              <Button onClick={() => setQuotation({})}>
                先新建报价，保存后继续生成{documentTypeNames[type]}
              </Button>
            )
          }
        />
      )}
      <p className="note">仅创建内部草稿；发送需在预览中另行确认。</p>
    </Modal>
  );
}

interface SourceChoiceProps {
  type: ConvertedType;
  conversationId: string | undefined;
  onChoose: (source: ListedDocument) => void;
  onRenew: (expired: ListedDocument) => void;
  /** The way on for who has no source yet. */
  actions: ReactNode;
}

function SourceChoice({ type, conversationId, onChoose, onRenew, actions }: SourceChoiceProps) {
  const [contactId, setContactId] = useState('');
  const { data, error, isPending, isFetching, refetch } = useQuery({
    ...queries.documents(conversationId ? { conversationId } : {}),
    retry: false,
  });
  const labelOf = useBuyerLabel(data ?? []);
  const sources = data?.filter(
    (document) =>
      isConvertible(document.type, type) &&
      document.status !== 'void' &&
      (!contactId || document.contactId === contactId),
  );
  return (
    <section className="stack">
      <h3 className="heading">选择来源{sourceNames[type]}</h3>
      {!conversationId && (
        <Field label="客户">
          <Select value={contactId} onChange={({ target }) => setContactId(target.value)}>
            <option value="">全部客户</option>
            {documentCustomers(data ?? [], labelOf).map(([id, name]) => (
              <option key={id} value={id}>
                {name}
              </option>
            ))}
          </Select>
        </Field>
      )}
      {isPending && <StatusLine busy>读取可用单据…</StatusLine>}
      {error && <LoadError message={error.message} busy={isFetching} onRetry={refetch} />}
      {sources?.length === 0 && <p className="soft">当前客户尚无可用来源单据。</p>}
      {sources && sources.length > 0 && (
        <Card>
          {sources.map((source) => (
            <Source
              key={source.id}
              source={source}
              type={type}
              labelOf={labelOf}
              onChoose={() => onChoose(source)}
              onRenew={() => onRenew(source)}
            />
          ))}
        </Card>
      )}
      <div>{actions}</div>
    </section>
  );
}

interface SourceProps {
  source: ListedDocument;
  type: ConvertedType;
  labelOf: BuyerLabel;
  onChoose: () => void;
  onRenew: () => void;
}

function Source({ source, type, labelOf, onChoose, onRenew }: SourceProps) {
  const { number, status, payload } = source;
  const facts = [
    documentTypeNames[source.type],
    status === 'sent' ? '已发送' : '已保存',
    `${payload.currency} ${formatAmount(payload.total, payload.currency)}`,
  ];
  return (
    <ListRow>
      <RowText>
        <span className="clip strong">
          <LatinText text={`${number} · ${labelOf(source)}`} />
        </span>
        <span className="note">
          <LatinText text={facts.join(' · ')} />
        </span>
      </RowText>
      {isExpiredQuotation(source) ? (
        <Button size="small" onClick={onRenew}>
          报价已过期，先续报
        </Button>
      ) : (
        <Button size="small" onClick={onChoose}>
          使用此单据生成{documentTypeNames[type]}
        </Button>
      )}
    </ListRow>
  );
}
