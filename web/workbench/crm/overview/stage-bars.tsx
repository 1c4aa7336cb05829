import type { StageCount } from '../../../../shared/crm/crm-overview.ts';
import styles from './overview.module.css';

/** How far the sale to each customer has come. */
export function StageBars({
  stages,
  onStage,
}: {
  stages: readonly StageCount[];
  onStage: (stage: string) => void;
}) {
  if (stages.length === 0) return <p className="soft">还没有客户记录</p>;
  const most = Math.max(...stages.map(({ count }) => count));
  return stages.map(({ stage, count }) => (
    <button key={stage} type="button" className={styles.stage} onClick={() => onStage(stage)}>
      <span className="clip">{stage}</span>
      <span className={styles.bar} style={{ width: `${(count / most) * 100}%` }} />
      <span>{count}</span>
    </button>
  ));
}
