import { useQuery } from '@tanstack/react-query';
import { Plus, ReceiptText } from 'lucide-react';
import { Suspense, useDeferredValue, useMemo, useState } from 'react';
import {
  type DocumentFilter,
  documentTypeNames,
  type ListedDocument,
} from '../../../shared/documents/document-types.ts';
import { quoteDocuments } from '../../../shared/documents/quotation-family.ts';
import { queries } from '../../api/query-table.ts';
import { clearHealthFilter, useHealthFilter } from '../../data-health/use-health-filter.ts';
import { DocumentDefaults } from '../../settings/documents/document-defaults.tsx';
import { Button, TextButton } from '../../ui/button.tsx';
import { Input } from '../../ui/field.tsx';
import { GuardedModal } from '../../ui/guarded-modal.tsx';
import { StatusLine } from '../../ui/notes.tsx';
import { Page, PageHead, Toolbar } from '../../ui/page.tsx';
import { EmptyState, LoadError, SkeletonList } from '../../ui/placeholders.tsx';
import { Select } from '../../ui/select.tsx';
import { QuotationDraftList } from '../quotation/editor/quotation-draft-list.tsx';
import { ChatDocumentCard } from './chat-document-card.tsx';
import { documentCustomers, documentGroups } from './document-groups.ts';
import styles from './documents-page.module.css';
import { NewDocument } from './new-document.tsx';
import { useBuyerLabel } from './use-buyer-label.ts';
import { type OpenDocument, useDocumentWindow } from './use-document-window.tsx';

interface DocumentsPageProps {
  /** The documents of this customer alone. */
  conversationId?: string;
}

/** What customers were offered and sent, and what is still being worked out for them. */
export function DocumentsPage({ conversationId }: DocumentsPageProps) {
  const isOfAll = conversationId === undefined;
  const isExpiredOnly = useHealthFilter() === 'expired-quotes' && isOfAll;
  const [filter, setFilter] = useState<DocumentFilter>({});
  const [quotation, setQuotation] = useState<ListedDocument>();
  const [started, setStarted] = useState<{ draftId?: string }>();
  const [isSettingDefaults, setIsSettingDefaults] = useState(false);
  const { openDocument, documentWindow } = useDocumentWindow();

  // Who is led here to see the expired quotations sees all of them.
  const [wasExpiredOnly, setWasExpiredOnly] = useState(isExpiredOnly);
  if (isExpiredOnly !== wasExpiredOnly) {
    setWasExpiredOnly(isExpiredOnly);
    if (isExpiredOnly) {
      setFilter({});
      setQuotation(undefined);
    }
  }

  const list = useQuery(
    queries.documents({
      ...filter,
      ...(conversationId && { conversationId }),
      ...(isExpiredOnly && { expired: true }),
    }),
  );
  const { data: all = [] } = useQuery(queries.documents(isOfAll ? {} : undefined));
  // What stands in the list comes first, then the choice of thousands of customers and what each quotation led to.
  const others = useDeferredValue(all, []);
  const chats = useMemo(() => Map.groupBy(others, ({ conversationId }) => conversationId), [others]);
  const labelOf = useBuyerLabel(others);
  const customers = useMemo(() => documentCustomers(others, labelOf), [others, labelOf]);
  const shown = quotation && list.data ? quoteDocuments(list.data, quotation) : list.data;
  const choose = (changes: Record<keyof DocumentFilter, string> | Partial<Record<string, string>>) =>
    setFilter(({ ...last }) => withoutEmpty({ ...last, ...changes }));

  return (
    <Page label="单据">
      <PageHead
        kicker="DOCUMENTS"
        title="单据"
        note="报价、PI、装箱单与合同 · 修改保留历史版本，删除后可恢复"
        actions={
          <>
            <Button onClick={() => setIsSettingDefaults(true)}>单据默认</Button>
            <Button kind="primary" onClick={() => setStarted({})}>
              <Plus />
              新建单据
            </Button>
          </>
        }
      />
      {!filter.deleted && (
        <QuotationDraftList
          {...(conversationId && { conversationId })}
          onEdit={(draftId) => setStarted({ draftId })}
        />
      )}
      {quotation && (
        <p className="row" role="status">
          {quotation.number} 的关联单据
          <TextButton onClick={() => setQuotation(undefined)}>查看全部单据</TextButton>
        </p>
      )}
      {isExpiredOnly && (
        <p className="row" role="status">
          只看已过期且仍为已发送的报价 · {shown?.length ?? 0} 份
          <TextButton onClick={clearHealthFilter}>清除筛选</TextButton>
        </p>
      )}
      <Toolbar>
        <Select
          form="filter"
          aria-label="查看范围"
          value={filter.deleted ? 'deleted' : ''}
          onChange={({ target }) => setFilter({ ...filter, deleted: target.value !== '' })}
        >
          <option value="">全部单据</option>
          <option value="deleted">已删除</option>
        </Select>
        <Select
          form="filter"
          aria-label="类型"
          value={filter.type ?? ''}
          onChange={({ target }) => choose({ type: target.value })}
        >
          <option value="">全部类型</option>
          {Object.entries(documentTypeNames).map(([type, name]) => (
            <option key={type} value={type}>
              {name}
            </option>
          ))}
        </Select>
        {isOfAll && (
          <Select
            form="filter"
            aria-label="客户"
            value={filter.contactId ?? ''}
            onChange={({ target }) => choose({ contactId: target.value })}
          >
            <option value="">全部客户</option>
            {customers.map(([id, name]) => (
              <option key={id} value={id}>
                {name}
              </option>
            ))}
          </Select>
        )}
        <span className={styles.day}>
          <Input
            type="date"
            aria-label="起始日期"
            value={filter.from ?? ''}
            onChange={({ target }) => choose({ from: target.value })}
          />
        </span>
        <span className="note">至</span>
        <span className={styles.day}>
          <Input
            type="date"
            aria-label="截止日期"
            value={filter.to ?? ''}
            onChange={({ target }) => choose({ to: target.value })}
          />
        </span>
        <span className="note push" role="status">
          {shown ? `${shown.length} 份单据` : '正在读取'}
        </span>
      </Toolbar>
      {list.error && <LoadError message={list.error.message} busy={list.isFetching} onRetry={list.refetch} />}
      {list.isPending && <SkeletonList rows={4} />}
      {shown?.length === 0 && <EmptyState icon={<ReceiptText />} title="还没有符合筛选条件的单据" />}
      {documentGroups(shown ?? [], filter.deleted ?? false, all).map(({ name, documents }) => (
        <DocumentGroup
          key={name}
          name={name}
          documents={documents}
          chats={chats}
          onOpen={openDocument}
          onRelated={(next) => {
            clearHealthFilter();
            setFilter({});
            setQuotation(next);
          }}
        />
      ))}
      {documentWindow}
      {started && (
        <Suspense fallback={<StatusLine busy>正在读取单据工作台…</StatusLine>}>
          <NewDocument
            {...(conversationId && { conversationId })}
            {...(started.draftId && { initialDraftId: started.draftId })}
            onClose={() => setStarted(undefined)}
          />
        </Suspense>
      )}
      {isSettingDefaults && (
        <GuardedModal title="单据默认设置" width="wide" onClose={() => setIsSettingDefaults(false)}>
          <DocumentDefaults />
        </GuardedModal>
      )}
    </Page>
  );
}

/** An empty field filters nothing. */
function withoutEmpty(filter: object): DocumentFilter {
  return Object.fromEntries(Object.entries(filter).filter(([, value]) => value));
}

/** More cards than anybody looks through take long to draw. */
const CARDS = 24;

interface DocumentGroupProps {
  name: string;
  documents: readonly ListedDocument[];
  /** The documents of each conversation, among which are those that a quotation led to. */
  chats: ReadonlyMap<string, readonly ListedDocument[]>;
  onOpen: OpenDocument;
  onRelated: (quotation: ListedDocument) => void;
}

function DocumentGroup({ name, documents, chats, onOpen, onRelated }: DocumentGroupProps) {
  const [limit, setLimit] = useState(CARDS);
  const rest = documents.length - limit;
  return (
    <section className={styles.group} aria-label={name}>
      <div className="row">
        <h2 className="heading">{name}</h2>
        <span className="note">{documents.length}</span>
      </div>
      <div className={styles.cards}>
        {documents.slice(0, limit).map((document) => (
          <ChatDocumentCard
            key={document.id}
            document={document}
            onOpen={onOpen}
            related={
              document.type === 'QUOTATION'
                ? quoteDocuments(chats.get(document.conversationId) ?? [], document)
                : undefined
            }
            onRelated={onRelated}
          />
        ))}
      </div>
      {rest > 0 && (
        <div>
          <Button onClick={() => setLimit(limit + 10 * CARDS)}>显示更多 · 还有 {rest} 份</Button>
        </div>
      )}
    </section>
  );
}
