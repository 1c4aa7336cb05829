import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import {
  type KnowledgeBatch,
  type KnowledgeEntry,
  knowledgeContent,
} from '../../../shared/knowledge/knowledge.ts';
import { apiClient } from '../../api/api-client.ts';
import { useKnowledge } from '../../api/queries.ts';
import { refreshKnowledge } from '../../api/refresh.ts';
import { Button } from '../../ui/button.tsx';
import { Check } from '../../ui/check.tsx';
import { ConfirmDialog } from '../../ui/confirm-dialog.tsx';
import { Input } from '../../ui/field.tsx';
import { Fold } from '../../ui/fold.tsx';
import { AlertLine, StatusLine } from '../../ui/notes.tsx';
import styles from './knowledge.module.css';
import { KnowledgeLines } from './knowledge-entry-detail.tsx';
import { KnowledgeSources } from './knowledge-sources.tsx';
import { parseTags } from './parse-tags.ts';

/** So many are sorted with one request, and drawn at a time. */
const PART = 100;

const answers: Record<KnowledgeBatch['action'], string> = {
  tags: '标签已补充',
  merge: '选中条目已合并，仍在待整理',
  delete: '选中条目已删除',
  confirm: '已确认，可以参与 AI 检索',
};

/** Sentences of adopted drafts that wait to be sorted: until then no model reads them. */
export function KnowledgeReviewQueue() {
  const { data: entries = [] } = useKnowledge();
  const pending = entries.filter(({ review }) => review.status === 'pending');
  const [chosen, setChosen] = useState<readonly string[]>([]);
  const [tags, setTags] = useState('');
  const [limit, setLimit] = useState(PART);
  const [isDeleting, setDeleting] = useState(false);
  // What another window has sorted meanwhile is neither counted nor sent.
  const ids = pending.map(({ id }) => id).filter((id) => chosen.includes(id));
  const sort = useMutation({
    async mutationFn(action: KnowledgeBatch['action']) {
      if (action === 'merge' && ids.length > PART) throw new Error('一次最多合并 12 条结论，请减少选择');
      for (let start = 0; start < ids.length; start += PART) {
        const part = ids.slice(start, start + PART);
        await apiClient.batchKnowledge({ ids: part, action, tags: parseTags(tags) });
      }
    },
    onSuccess() {
      setChosen([]);
      setDeleting(false);
    },
    // A refusal may mean that another window has sorted some of them.
    onSettled: refreshKnowledge,
  });
  const isIdle = ids.length > 0 && !sort.isPending;

  return (
    <Fold form="card" title={`待整理 ${pending.length} 条`}>
      <p className="note">采纳的结论先放在这里，确认后才供 AI 检索。</p>
      {pending.length === 0 && <p className="soft">还没有收录，AI 草稿采纳后会自动出现在这里</p>}
      {pending.length > 0 && (
        <div className="row wrap">
          <Check
            aria-label="全选待整理"
            checked={ids.length === pending.length}
            onChange={({ target }) => setChosen(target.checked ? pending.map(({ id }) => id) : [])}
          >
            全选
          </Check>
          <div className="grow">
            <Input
              aria-label="批量知识标签"
              placeholder="标签，用逗号分隔"
              value={tags}
              onChange={({ target }) => setTags(target.value)}
            />
          </div>
          <Button disabled={!isIdle || !tags.trim()} onClick={() => sort.mutate('tags')}>
            批量打标签
          </Button>
          <Button disabled={!isIdle || ids.length < 2} onClick={() => sort.mutate('merge')}>
            合并选中
          </Button>
          <Button disabled={!isIdle} onClick={() => setDeleting(true)}>
            删除选中
          </Button>
          <Button kind="primary" disabled={!isIdle} onClick={() => sort.mutate('confirm')}>
            标记已确认
          </Button>
        </div>
      )}
      <div>
        {pending.slice(0, limit).map((entry) => (
          <PendingEntry
            key={entry.id}
            entry={entry}
            checked={ids.includes(entry.id)}
            onCheck={(checked) =>
              setChosen(checked ? [...ids, entry.id] : ids.filter((id) => id !== entry.id))
            }
          />
        ))}
      </div>
      {pending.length > limit && (
        <Button onClick={() => setLimit(limit + PART)}>显示更多 · 还有 {pending.length - limit} 条</Button>
      )}
      {sort.isSuccess && <StatusLine tone="good">{answers[sort.variables]}</StatusLine>}
      {sort.error && <AlertLine>{sort.error.message}</AlertLine>}
      {isDeleting && ids.length > 0 && (
        <ConfirmDialog
          title="删除选中的知识"
          message={
            <>
              确认删除选中的 {ids.length} 条待整理结论？
              {sort.error && <AlertLine>{sort.error.message}</AlertLine>}
            </>
          }
          pending={sort.isPending}
          onClose={() => setDeleting(false)}
          onConfirm={() => sort.mutate('delete')}
        />
      )}
    </Fold>
  );
}

interface PendingEntryProps {
  entry: KnowledgeEntry;
  checked: boolean;
  onCheck: (checked: boolean) => void;
}

function PendingEntry({ entry, checked, onCheck }: PendingEntryProps) {
  const { data } = entry;
  const content = knowledgeContent(data);
  const more = data.kind === 'case' ? data.reusableLines.slice(1) : [];
  return (
    <div className={styles.pending}>
      <Check
        aria-label={`选择结论 ${content}`}
        checked={checked}
        onChange={({ target }) => onCheck(target.checked)}
      />
      <div className="grow stack" data-gap="tight">
        <p>{content}</p>
        {more.length > 0 && <KnowledgeLines lines={more} />}
        <KnowledgeSources entry={entry} />
      </div>
    </div>
  );
}
