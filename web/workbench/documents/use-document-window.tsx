import { useQuery } from '@tanstack/react-query';
import { type ReactNode, Suspense, useState } from 'react';
import type {
  ConvertedType,
  ListedDocument,
  TradeDocument,
} from '../../../shared/documents/document-types.ts';
import { queries } from '../../api/query-table.ts';
import { OverPage } from '../../shell/over-page.tsx';
import { Modal } from '../../ui/modal.tsx';
import { StatusLine } from '../../ui/notes.tsx';
import { onDemand } from '../../ui/on-demand.tsx';
import { LoadError } from '../../ui/placeholders.tsx';

const DocumentConversionModal = onDemand(
  async () => (await import('./document-conversion-modal.tsx')).DocumentConversionModal,
);

const NewQuotation = onDemand(
  async () => (await import('../quotation/editor/new-quotation.tsx')).NewQuotation,
);

/** What a document is opened to become: a document of that type, or the same offer priced again. */
type Aim = ConvertedType | 'RENEWAL';

/** A document, or as much of one as is known where it is opened from. */
type Known = TradeDocument | ListedDocument | string;
export type OpenDocument = (document: Known, aim?: Aim) => void;

/** Opens documents over the screen that renders `documentWindow`, which keeps it inside the window it stands in. */
export function useDocumentWindow(): { openDocument: OpenDocument; documentWindow: ReactNode } {
  const [opened, setOpened] = useState<{ document: Known; aim?: Aim | undefined }>();
  const openDocument: OpenDocument = (document, aim) => setOpened({ document, aim });
  const close = () => setOpened(undefined);

  function windowOf({ document, aim }: NonNullable<typeof opened>) {
    if (aim === 'RENEWAL') {
      const id = typeof document === 'string' ? document : document.id;
      return (
        <NewQuotation
          sourceDocumentId={id}
          isRenewal
          onClose={close}
          onCreated={(created) => openDocument(created)}
        />
      );
    }
    if (typeof document !== 'string' && 'canRetry' in document) {
      return <DocumentConversionModal source={document} type={aim} onClose={close} />;
    }
    return <StoredDocument document={document} type={aim} onClose={close} />;
  }

  return {
    openDocument,
    documentWindow: opened && (
      <OverPage>
        <Suspense fallback={<StatusLine busy>正在打开单据…</StatusLine>}>{windowOf(opened)}</Suspense>
      </OverPage>
    ),
  };
}

interface StoredDocumentProps {
  document: Exclude<Known, TradeDocument>;
  type: ConvertedType | undefined;
  onClose: () => void;
}

/** A document that is read first: lists know too little of it. */
export function StoredDocument({ document, type, onClose }: StoredDocumentProps) {
  const { id, rootId = '', deletedAt } = typeof document === 'string' ? { id: document } : document;
  const kept = useQuery({ ...queries.document(deletedAt ? undefined : id), retry: false });
  const deleted = useQuery({
    ...queries.deletedDocument(deletedAt ? { id, rootId } : undefined),
    retry: false,
  });
  const { data, error, isFetching, refetch } = deletedAt ? deleted : kept;
  if (data) return <DocumentConversionModal source={data} type={type} onClose={onClose} />;
  return (
    <Modal title="单据" width="document" onClose={onClose}>
      {error ? (
        <LoadError message={error.message} busy={isFetching} onRetry={refetch} />
      ) : (
        <StatusLine busy>正在打开单据…</StatusLine>
      )}
    </Modal>
  );
}
