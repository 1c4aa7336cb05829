import { BookOpen } from 'lucide-react';
import { type ReactNode, Suspense, useMemo, useState } from 'react';
import { matchKnowledgeTerms } from '../../../shared/knowledge/knowledge.ts';
import { useKnowledge } from '../../api/queries.ts';
import { onDemand } from '../../ui/on-demand.tsx';
import { Chip, Chips } from '../../ui/segments.tsx';

const KnowledgeReferenceDialog = onDemand(
  async () => (await import('./knowledge-reference-dialog.tsx')).KnowledgeReferenceDialog,
);

interface RelatedKnowledgeProps {
  text: string;
  /** The terms alone, without what they mean. */
  tags?: boolean;
  /** Shows what the owner knows of the term. */
  onOpen: (entryId: string) => void;
}

/** The trade terms that a text names, each leading to what the owner knows of it. */
export function RelatedKnowledge({ text, tags = false, onOpen }: RelatedKnowledgeProps) {
  const { data: entries } = useKnowledge();
  const found = useMemo(() => matchKnowledgeTerms(entries ?? [], text), [entries, text]);
  if (found.length === 0) return null;
  return (
    <Chips label="相关外贸知识">
      {found.map(
        ({ id, data }) =>
          data.kind === 'term' && (
            <Chip key={id} title={data.short} onClick={() => onOpen(id)}>
              <BookOpen size={12} />
              <span className="clip">{tags ? data.term : `${data.term} — ${data.short}`}</span>
            </Chip>
          ),
      )}
    </Chips>
  );
}

/** Opens an entry over the screen that renders `knowledgeWindow`, which must outlast the text that named it. */
export function useKnowledgeWindow(): {
  openKnowledge: (entryId: string) => void;
  knowledgeWindow: ReactNode;
} {
  const [openId, setOpenId] = useState<string>();
  return {
    openKnowledge: setOpenId,
    knowledgeWindow: openId && (
      <Suspense>
        <KnowledgeReferenceDialog id={openId} onClose={() => setOpenId(undefined)} />
      </Suspense>
    ),
  };
}
