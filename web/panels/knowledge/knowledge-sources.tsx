import type { KnowledgeCaptureSource, KnowledgeEntry } from '../../../shared/knowledge/knowledge.ts';
import { formatLocalDateTime, formatLocalDay } from '../../format/dates.ts';
import { Fold } from '../../ui/fold.tsx';
import { DraftSourceDialog, subjectsOf } from './draft-source-dialog.tsx';
import styles from './knowledge.module.css';

/** Where an entry comes from, and how much it is used. */
export function KnowledgeSources({ entry: { data, review, createdAt } }: { entry: KnowledgeEntry }) {
  const { tags, sources, referenceCount, captureCount } = review;
  const latest = sources.at(-1);
  const others = sources.slice(0, -1);
  const origin = latest
    ? `${latest.customer} · ${formatLocalDateTime(latest.capturedAt)}`
    : `${data.source.author || data.source.title} · ${formatLocalDay(createdAt)}`;
  return (
    <div>
      <p className={styles.meta}>
        <span>{tags.map((tag) => `#${tag}`).join(' ') || '未加标签'}</span>
        <span>
          来源：{origin} · 被引用 {referenceCount} 次{captureCount > 0 && ` · 采纳 ${captureCount} 次`}
        </span>
        {latest && <Draft source={latest} />}
      </p>
      {others.length > 0 && (
        <Fold form="line" title={`其他来源 ${others.length} 条`}>
          {others.map((source) => (
            <p key={source.captureId} className={styles.meta}>
              <span>
                {source.customer} · {formatLocalDateTime(source.capturedAt)}
              </span>
              <Draft source={source} />
            </p>
          ))}
        </Fold>
      )}
    </div>
  );
}

function Draft({ source }: { source: KnowledgeCaptureSource }) {
  return (
    <>
      <span>{subjectsOf(source)}</span>
      <DraftSourceDialog captureId={source.captureId} />
    </>
  );
}
