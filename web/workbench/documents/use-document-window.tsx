import { useQuery } from '@tanstack/react-query';
import { type ReactNode, Suspense, useState } from 'react';
import type { ConvertedType, TradeDocument } from '../../../shared/documents/document-types.ts';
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

/** A document, or the id of one that is still to be read. */
export type OpenDocument = (document: TradeDocument | string, aim?: Aim) => void;

/** Opens documents over the screen that renders `documentWindow`, which keeps it inside the window it stands in. */
export function useDocumentWindow(): { openDocument: OpenDocument; documentWindow: ReactNode } {
  const [opened, setOpened] = useState<{ document: TradeDocument | string; aim?: Aim | undefined }>();
  const openDocument: OpenDocument = (document, aim) => setOpened({ document, aim });
  const close = () => setOpened(undefined);

  function windowOf({ document, aim }: NonNullable<typeof opened>) {
    if (aim === 'RENEWAL') {
      const id = typeof document === 'string' ? document : document.id;
      return (
        <NewQuotation sourceDocumentId={id} onClose={close} onCreated={(created) => openDocument(created)} />
      );
    }
    if (typeof document === 'string') return <StoredDocument id={document} type={aim} onClose={close} />;
    return <DocumentConversionModal source={document} type={aim} onClose={close} />;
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
  id: string;
  type: ConvertedType | undefined;
  onClose: () => void;
}

function StoredDocument({ id, type, onClose }: StoredDocumentProps) {
  const { data, error, isFetching, refetch } = useQuery({ ...queries.document(id), retry: false });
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
