import { formatUnitPrice } from '../../../../shared/documents/price-format.ts';
import { breakEvenPrice, counterOfferFromPrice } from '../../../../shared/pricing/tier-prices.ts';
import { formatGrouped } from '../../../../shared/rounding.ts';
import { AmountInput } from '../../../ui/amount-input.tsx';
import { Button } from '../../../ui/button.tsx';
import { Field } from '../../../ui/field.tsx';
import styles from './landed-quote-panel.module.css';
import { amountText, typedAmount } from './pricing-state.ts';
import type { LinePricing } from './use-line-pricing.ts';

const tierLabels = { floor: '底线', target: '目标 · 建议价', list: '挂牌' };

/** The prices to choose from, and what a discount would leave. */
export function PriceTiers({ pricing }: { pricing: LinePricing }) {
  const { state, edit, quote, isCurrent, isIncomplete, quotedPrice, allowsCustomMargin } = pricing;
  if (!quote) return null;
  // Of the last result: the quotation may ask for another one by now.
  const { currency } = quote.resolvedCalculation;
  const discount = typedAmount(state.discountPercent);
  const offer =
    discount !== null && discount < 100 && quotedPrice !== null
      ? counterOfferFromPrice({
          currentUnitPrice: quotedPrice,
          costPerUnit: quote.costPerUnit,
          discountPercent: discount,
        })
      : undefined;

  return (
    <>
      <div className={styles.steps}>
        <div className={styles.step}>
          <span className="note">{isIncomplete ? '已知成本小计（未含待询价费用）' : '保本价'}</span>
          <span className={styles.value}>{formatUnitPrice(breakEvenPrice(quote))}</span>
          <span className="note">
            {currency} · {isIncomplete ? '内部估算，补齐费用后才可确认正式价格' : '低于此价即亏损'}
          </span>
        </div>
        {(Object.keys(tierLabels) as (keyof typeof tierLabels)[]).map((key) => {
          const { unitPrice, marginPercent } = quote.tiers[key];
          return (
            <button
              key={key}
              type="button"
              className={styles.step}
              aria-pressed={quotedPrice === unitPrice}
              disabled={!isCurrent}
              onClick={() => edit({ quotedPrice: String(unitPrice), priceLevel: key })}
            >
              <span className="note">{tierLabels[key]}</span>
              <span className={styles.value}>{formatUnitPrice(unitPrice)}</span>
              <span className="note">毛利率 {marginPercent}%</span>
            </button>
          );
        })}
      </div>
      <div className={styles.trial}>
        <Field
          label="自定义毛利率"
          hint={quote.customTier && `自定义单价 ${formatUnitPrice(quote.customTier.unitPrice)}`}
        >
          <AmountInput
            unit="%"
            placeholder="任意毛利率"
            disabled={!allowsCustomMargin}
            value={typedAmount(state.customMargin)}
            onChange={(margin) => edit({ customMargin: amountText(margin) })}
          />
        </Field>
        <Field
          label="客户要求降幅"
          error={discount !== null && discount >= 100 && '降幅须为 0–100%（不含 100）'}
        >
          <AmountInput
            unit="%"
            value={discount}
            onChange={(percent) => edit({ discountPercent: amountText(percent) })}
          />
        </Field>
        {offer && (
          <>
            <p>
              <span className="note">新单价</span>
              <br />
              {formatUnitPrice(offer.offeredPrice)}
            </p>
            <p>
              <span className="note">新毛利</span>
              <br />
              {formatGrouped(offer.marginPercent - quote.commissionRate, 2)}%
            </p>
            <Button
              disabled={!isCurrent}
              onClick={() => edit({ quotedPrice: String(offer.offeredPrice), discountPercent: '' })}
            >
              采用此价格
            </Button>
            <p className={offer.offeredPrice < quote.tiers.floor.unitPrice ? 'text-attention' : 'note'}>
              {offer.offeredPrice < quote.tiers.floor.unitPrice ? '低于底线，请谨慎确认' : '未低于底线'}
            </p>
          </>
        )}
      </div>
    </>
  );
}
