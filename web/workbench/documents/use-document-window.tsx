import { useQuery } from '@tanstack/react-query';
import { type ReactNode, Suspense, useState } from 'react';
import type { ConvertedType, TradeDocument } from '../../../shared/documents/document-types.ts';
import { queries } from '../../api/query-table.ts';
import { Modal } from '../../ui/modal.tsx';
import { StatusLine } from '../../ui/notes.tsx';
import { onDemand } from '../../ui/on-demand.tsx';
import { LoadError } from '../../ui/placeholders.tsx';

const DocumentConversionModal = onDemand(
  async () => (await import('./document-conversion-modal.tsx')).DocumentConversionModal,
);

/** A document, or the id of one that is still to be read. With a type: makes a document of that type out of it. */
export type OpenDocument = (document: TradeDocument | string, type?: ConvertedType) => void;

/** Opens documents over the screen that renders `documentWindow`, which keeps it inside the window it stands in. */
export function useDocumentWindow(): { openDocument: OpenDocument; documentWindow: ReactNode } {
  const [opened, setOpened] = useState<{
    document: TradeDocument | string;
    type?: ConvertedType | undefined;
  }>();
  const close = () => setOpened(undefined);
  return {
    openDocument: (document, type) => setOpened({ document, type }),
    documentWindow: opened && (
      <Suspense fallback={<StatusLine busy>正在打开单据…</StatusLine>}>
        {typeof opened.document === 'string' ? (
          <StoredDocument id={opened.document} type={opened.type} onClose={close} />
        ) : (
          <DocumentConversionModal source={opened.document} type={opened.type} onClose={close} />
        )}
      </Suspense>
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
