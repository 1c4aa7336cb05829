import { BookOpen } from 'lucide-react';
import { Suspense, useMemo, useState } from 'react';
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
}

/** The trade terms that a text names. A press on one shows what the owner knows of it. */
export function RelatedKnowledge({ text, tags = false }: RelatedKnowledgeProps) {
  const { data: entries } = useKnowledge();
  const found = useMemo(() => matchKnowledgeTerms(entries ?? [], text), [entries, text]);
  const [openId, setOpenId] = useState<string>();
  if (found.length === 0 && !openId) return null;
  return (
    <>
      <Chips label="相关外贸知识">
        {found.map(
          ({ id, data }) =>
            data.kind === 'term' && (
              <Chip key={id} title={data.short} onClick={() => setOpenId(id)}>
                <BookOpen size={12} />
                <span className="clip">{tags ? data.term : `${data.term} — ${data.short}`}</span>
              </Chip>
            ),
        )}
      </Chips>
      {openId && (
        <Suspense>
          <KnowledgeReferenceDialog id={openId} onClose={() => setOpenId(undefined)} />
        </Suspense>
      )}
    </>
  );
}
