import { Plus, Trash2 } from 'lucide-react';
import { memo } from 'react';
import { AmountInput } from '../../ui/amount-input.tsx';
import { Button, IconButton } from '../../ui/button.tsx';
import type { TypedTier } from './product-form.ts';
import styles from './product-tiers.module.css';
import type { Edit } from './use-product-form.ts';

const MOST_TIERS = 30;

interface ProductTiersProps {
  tiers: TypedTier[];
  /** For the next tier, until somebody knows better. */
  cost: number | null;
  /** What they are sold for is worked out elsewhere; here it can only be read. */
  isSale: boolean;
  edit: Edit;
}

/** What a piece costs by quantity. Drawn again only when the tiers change: thirty of them have ninety fields. */
export const ProductTiers = memo(function ProductTiers({ tiers, cost, isSale, edit }: ProductTiersProps) {
  const change = (qtyTiers: TypedTier[]) => edit({ qtyTiers });
  const last = tiers.at(-1);
  const next = { minQty: (last?.maxQty ?? last?.minQty ?? 0) + 1, maxQty: null, basePrice: cost ?? 0 };

  return (
    <fieldset name="qtyTiers" aria-label="阶梯价" className="stack" disabled={isSale}>
      {tiers.length > 0 && (
        <div className={styles.tiers}>
          <span className="note">最小数量</span>
          <span className="note">最大数量（空为不限）</span>
          <span className="note">{isSale ? '销售单价' : 'EXW 成本单价'}</span>
          <span />
          {tiers.map((tier, index) => (
            <Tier
              key={index}
              place={index + 1}
              tier={tier}
              onChange={(changed) => change(tiers.with(index, changed))}
              onRemove={() => change(tiers.toSpliced(index, 1))}
            />
          ))}
        </div>
      )}
      <div>
        <Button size="small" disabled={tiers.length >= MOST_TIERS} onClick={() => change([...tiers, next])}>
          <Plus />
          添加阶梯
        </Button>
        {tiers.length >= MOST_TIERS && <span className="note"> 最多 {MOST_TIERS} 档</span>}
      </div>
    </fieldset>
  );
});

interface TierProps {
  place: number;
  tier: TypedTier;
  onChange: (tier: TypedTier) => void;
  onRemove: () => void;
}

function Tier({ place, tier, onChange, onRemove }: TierProps) {
  const amount = (field: keyof TypedTier, label: string) => (
    <AmountInput
      whole={field !== 'basePrice'}
      aria-label={`${label}，第 ${place} 档`}
      value={tier[field]}
      onChange={(value) => onChange({ ...tier, [field]: value })}
    />
  );
  return (
    <>
      {amount('minQty', '最小数量')}
      {amount('maxQty', '最大数量')}
      {amount('basePrice', '成本单价')}
      <IconButton label={`删除第 ${place} 档`} onClick={onRemove}>
        <Trash2 />
      </IconButton>
    </>
  );
}
