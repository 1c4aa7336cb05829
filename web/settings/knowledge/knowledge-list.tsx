import { useMutation } from '@tanstack/react-query';
import { Star } from 'lucide-react';
import { type KnowledgeEntry, knowledgeLabel } from '../../../shared/knowledge/knowledge.ts';
import type { KnowledgeData } from '../../../shared/knowledge/knowledge-schema.ts';
import { apiClient } from '../../api/api-client.ts';
import { refreshKnowledge } from '../../api/refresh.ts';
import type { KnowledgeMark } from '../../api/routes/knowledge.ts';
import { KnowledgeLines } from '../../panels/knowledge/knowledge-entry-detail.tsx';
import { KnowledgeSources } from '../../panels/knowledge/knowledge-sources.tsx';
import { Button, IconButton } from '../../ui/button.tsx';
import { Fold } from '../../ui/fold.tsx';
import { useRowsInSight } from '../../ui/lists/use-rows-in-sight.ts';
import { AlertLine } from '../../ui/notes.tsx';
import { summaryOf } from './knowledge-labels.ts';
import styles from './knowledge-page.module.css';

interface KnowledgeListProps {
  entries: readonly KnowledgeEntry[];
  onOpen: (entry: KnowledgeEntry) => void;
  onEdit: (entry: KnowledgeEntry) => void;
}

export function KnowledgeList({ entries, onOpen, onEdit }: KnowledgeListProps) {
  const rows = useRowsInSight({ count: entries.length, height: 85 });
  const patch = useMutation({
    mutationFn: ({ id, mark }: { id: string; mark: KnowledgeMark }) => apiClient.patchKnowledge(id, mark),
    onSettled: refreshKnowledge,
  });
  return (
    <>
      {patch.error && <AlertLine>{patch.error.message}</AlertLine>}
      <ul
        ref={rows.listRef}
        className={styles.entries}
        style={{ paddingTop: rows.before, paddingBottom: rows.after }}
      >
        {rows.indexes.map((index) => {
          const entry = entries[index];
          return (
            entry && (
              // The first change of a shared entry gives it a new id: the focus stays in its row.
              <li
                key={entry.baseId ?? entry.id}
                ref={rows.measure}
                data-index={index}
                data-off={!entry.active || undefined}
              >
                <EntryRow
                  entry={entry}
                  busy={patch.isPending}
                  onMark={(mark) => patch.mutate({ id: entry.id, mark })}
                  onOpen={() => onOpen(entry)}
                  onEdit={() => onEdit(entry)}
                />
              </li>
            )
          );
        })}
      </ul>
    </>
  );
}

interface EntryRowProps {
  entry: KnowledgeEntry;
  busy: boolean;
  onMark: (mark: KnowledgeMark) => void;
  onOpen: () => void;
  onEdit: () => void;
}

function EntryRow({ entry, busy, onMark, onOpen, onEdit }: EntryRowProps) {
  const { data, active, favorite } = entry;
  const label = knowledgeLabel(data);
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for the controls of a form.
    <div role="group" aria-label={label} className={styles.entry}>
      <IconButton
        label={favorite ? '取消常用' : '设为常用'}
        size="small"
        disabled={busy}
        onClick={() => onMark({ favorite: !favorite })}
      >
        <Star fill={favorite ? 'currentColor' : 'none'} />
      </IconButton>
      <div className="grow stack" data-gap="tight">
        <button type="button" className={styles.open} onClick={onOpen}>
          <span className="row">
            <span className={`${styles.name} strong`}>{label}</span>
            <span className="note no-wrap">
              {subjectOf(data)} · {ownership(entry)}
              {!active && ' · 已停用'}
            </span>
          </span>
          <span>{summaryOf(data)}</span>
        </button>
        <KnowledgeSources entry={entry} />
        {data.kind === 'sop' && (
          <Fold form="line" title="展开手动流程清单（AI 不检索）">
            <KnowledgeLines lines={data.checklist} />
          </Fold>
        )}
      </div>
      <Button size="small" kind="plain" onClick={onEdit}>
        编辑
      </Button>
      <Button size="small" kind="plain" disabled={busy} onClick={() => onMark({ active: !active })}>
        {active ? '停用' : '启用'}
      </Button>
    </div>
  );
}

function ownership({ shared, baseId }: KnowledgeEntry): string {
  if (shared) return '通用知识';
  return baseId ? '个人修订' : '个人知识';
}

function subjectOf(data: KnowledgeData): string {
  switch (data.kind) {
    case 'term':
      return data.category;
    case 'sop':
      return data.stage;
    case 'case':
      return '真实案例 · 已改写';
  }
}
