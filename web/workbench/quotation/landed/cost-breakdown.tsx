import { formatCost } from '../../../../shared/documents/price-format.ts';
import type { CostItem } from '../../../../shared/pricing/landed-cost.ts';
import type { ReceiptedQuote } from '../../../../shared/pricing/owner-quote.ts';
import { Fold } from '../../../ui/fold.tsx';
import styles from './landed-quote-panel.module.css';

const provenanceLabels: Record<string, string> = {
  lane: '运价表',
  tier: '成本阶梯',
  input: '手填',
  template: '模板',
  estimate: '估算',
};
const sourceLabels = { input: '你填的', template: '默认', estimate: '估算' };

function sourceOf({ key, source, provenance, missing, estimate }: CostItem): string {
  if (missing) return '未取得';
  const known = provenance && provenanceLabels[provenance];
  if (known) return known;
  if (key === 'rebate') return '自动';
  return estimate ? '估算' : sourceLabels[source];
}

/** Each cost of a unit, and where it comes from. */
export function CostBreakdown({
  quote,
  isFactory,
}: {
  quote: ReceiptedQuote | undefined;
  isFactory: boolean;
}) {
  if (!quote) return null;
  const { costItems, rebateAmount, taxMode, origin, freight } = quote;
  return (
    <Fold
      title={`成本明细 · ${costItems.length} 项`}
      summary={`退税额 ${formatCost(rebateAmount)} / 件 · ${taxMode === 'manufacture' ? '生产型企业' : '外贸企业'}`}
    >
      <div className={styles.costs}>
        {costItems.map((item) => (
          <p
            key={item.key}
            className={styles.cost}
            title={item.note ?? (item.source === 'estimate' ? '按费率估算，需向货代或工厂复核' : undefined)}
          >
            <span>{item.label}</span>
            <span>
              {item.estimate && <span className="text-attention">运价过期 </span>}
              {item.missing ? '待询价' : formatCost(item.perUnit)}
            </span>
            <span className="note">{sourceOf(item)}</span>
          </p>
        ))}
        {!isFactory && !freight.included && (
          <p className={styles.cost}>
            <span>运费（未配置 / 未获取）</span>
            <span>—</span>
            <span className="note">未获取</span>
          </p>
        )}
      </div>
      <p className="note">发货地：{origin || '未填写'}</p>
    </Fold>
  );
}
