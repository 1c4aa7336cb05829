import type { TradeDocument } from '../../../shared/documents/document-types.ts';
import { compareDocuments, type DocumentChange } from '../../../shared/documents/version-comparison.ts';
import { bringIntoSight } from '../../ui/bring-into-sight.ts';
import { Fold } from '../../ui/fold.tsx';
import { Table } from '../../ui/lists/table.tsx';
import styles from './document-editor.module.css';

/** Longer texts would push the other changes out of sight. */
const MOST_SHOWN = 240;

/** What a customer would notice between two versions. */
export function VersionComparison({ older, newer }: Record<'older' | 'newer', TradeDocument>) {
  const changes = compareDocuments(older, newer);
  return (
    <section ref={bringIntoSight} className="stack" aria-label="版本对比">
      <h3 className="heading">
        V{older.revision} → V{newer.revision} · 仅显示差异
      </h3>
      {changes.length === 0 ? (
        <p className="soft">已比较的客户字段无差异（含规格、买卖方、收款信息及条款）</p>
      ) : (
        <Table>
          <thead>
            <tr>
              <th>字段</th>
              <th>旧值 → 新值</th>
              <th>变化幅度</th>
            </tr>
          </thead>
          <tbody>
            {changes.map((change) => (
              <tr key={change.label}>
                <td>{change.label}</td>
                <td>
                  <Values {...change} />
                </td>
                <td className={tones[change.direction]}>{percentOf(change)}</td>
              </tr>
            ))}
          </tbody>
        </Table>
      )}
    </section>
  );
}

function Values({ before, after, direction }: DocumentChange) {
  const now = <span className={tones[direction]}>{after || '—'}</span>;
  if (before.length + after.length <= MOST_SHOWN) {
    return (
      <>
        {before || '—'} → {now}
      </>
    );
  }
  return (
    <Fold form="line" title="展开长文本差异">
      <div className={styles.freight}>
        <p>{before || '—'}</p>
        <p>→</p>
        <p>{now}</p>
      </div>
    </Fold>
  );
}

const tones: Record<DocumentChange['direction'], string | undefined> = {
  up: 'text-attention',
  down: 'text-bad',
  changed: undefined,
};

function percentOf({ percentChange }: DocumentChange): string {
  if (percentChange === undefined) return '—';
  return `${percentChange > 0 ? '+' : ''}${percentChange.toFixed(1)}%`;
}
