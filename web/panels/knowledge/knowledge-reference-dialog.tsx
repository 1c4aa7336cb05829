import { useQuery } from '@tanstack/react-query';
import { knowledgeLabel } from '../../../shared/knowledge/knowledge.ts';
import { queries } from '../../api/query-table.ts';
import { Modal } from '../../ui/modal.tsx';
import { AlertLine, StatusLine } from '../../ui/notes.tsx';
import { KnowledgeEntryDetail } from './knowledge-entry-detail.tsx';

interface KnowledgeReferenceDialogProps {
  id: string;
  onClose: () => void;
}

/** One entry of the owner's knowledge, wherever it is named. */
export function KnowledgeReferenceDialog({ id, onClose }: KnowledgeReferenceDialogProps) {
  const { data: entry, error } = useQuery(queries.knowledgeEntry(id));
  return (
    <Modal title={entry ? knowledgeLabel(entry.data) : '知识引用'} width="large" onClose={onClose}>
      {entry && <KnowledgeEntryDetail entry={entry} />}
      {!entry && error && <AlertLine>{error.message}</AlertLine>}
      {!entry && !error && <StatusLine busy>正在读取知识条目…</StatusLine>}
    </Modal>
  );
}
