import { ChevronDown, ChevronUp, ListChecks, RotateCw } from 'lucide-react';
import styles from './today-work.module.css';
import { useTodayWork } from './today-work-context.ts';

/** Today's work in one line, which opens the list. */
export function TodayWorkBadge() {
  const { board, count, dueTasks, dueFailed, failed, expanded, retry, toggle } = useTodayWork();
  if (failed || dueFailed) {
    return (
      <button type="button" className={styles.badge} onClick={retry}>
        <ListChecks />
        今日行动 · 重试
        <RotateCw />
      </button>
    );
  }
  return (
    <button type="button" className={styles.badge} aria-expanded={expanded} onClick={toggle}>
      {/* Says in whole words what the line beside it shortens. */}
      <ListChecks
        role="img"
        aria-label={board && `今日行动：待办 ${dueTasks.length} 项，经营建议 ${count} 项`}
        aria-hidden={!board}
      />
      <span aria-hidden={board !== undefined}>
        {board ? `今日行动 · 待办 ${dueTasks.length} / 建议 ${count}` : '今日行动'}
      </span>
      {expanded ? <ChevronUp /> : <ChevronDown />}
    </button>
  );
}
