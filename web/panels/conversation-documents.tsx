import { useQuery } from '@tanstack/react-query';
import { FileText } from 'lucide-react';
import { Suspense, useState } from 'react';
import { queries } from '../api/query-table.ts';
import { usePolling } from '../api/use-polling.ts';
import { Button } from '../ui/button.tsx';
import { Modal } from '../ui/modal.tsx';
import { StatusLine } from '../ui/notes.tsx';
import { onDemand } from '../ui/on-demand.tsx';
import { ChatDocumentCard } from '../workbench/documents/chat-document-card.tsx';
import type { OpenDocument } from '../workbench/documents/use-document-window.tsx';

const DocumentsPage = onDemand(
  async () => (await import('../workbench/documents/documents-page.tsx')).DocumentsPage,
);

const PAUSE_MS = 15_000;

/** How many documents a customer has, and the way to them. */
export function ConversationDocuments({ conversationId }: { conversationId: string }) {
  const refetchInterval = usePolling(PAUSE_MS);
  const { data } = useQuery({ ...queries.documents({ conversationId }), refetchInterval });
  const [isOpen, setIsOpen] = useState(false);
  return (
    <>
      <Button size="small" kind="plain" onClick={() => setIsOpen(true)}>
        <FileText />
        单据 {data?.length ?? '—'}
      </Button>
      {isOpen && (
        <Modal title="客户单据" width="document" filled onClose={() => setIsOpen(false)}>
          <Suspense fallback={<StatusLine busy>正在读取客户单据…</StatusLine>}>
            <DocumentsPage conversationId={conversationId} />
          </Suspense>
        </Modal>
      )}
    </>
  );
}

interface MessageDocumentsProps {
  conversationId: string;
  messageId: string;
  onOpen: OpenDocument;
}

/** The documents that a message carried, under it. */
export function MessageDocuments({ conversationId, messageId, onOpen }: MessageDocumentsProps) {
  // The button above the chat asks for all of them.
  const { data } = useQuery({ ...queries.documents({ conversationId }), staleTime: PAUSE_MS });
  return data
    ?.filter((document) => document.messageId === messageId)
    .map((document) => (
      <div key={document.id} className="below">
        <ChatDocumentCard document={document} onOpen={onOpen} />
      </div>
    ));
}
