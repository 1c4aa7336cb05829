import type { CrmWorkList } from '../../../../shared/crm/crm-overview.ts';
import styles from './overview.module.css';

type Stage = CrmWorkList['stages'][number];

/** How far the sale to each customer has come. */
export function StageBars({
  stages,
  onStage,
}: {
  stages: readonly Stage[];
  onStage: (stage: Stage) => void;
}) {
  if (stages.length === 0) return <p className="soft">还没有客户记录</p>;
  const most = Math.max(...stages.map(({ customers }) => customers.length));
  return stages.map((stage) => (
    <button key={stage.stage} type="button" className={styles.stage} onClick={() => onStage(stage)}>
      <span className="clip">{stage.stage}</span>
      <span className={styles.bar} style={{ width: `${(stage.customers.length / most) * 100}%` }} />
      <span>{stage.customers.length}</span>
    </button>
  ));
}
