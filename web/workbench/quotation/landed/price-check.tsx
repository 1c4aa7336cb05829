import type { Currency } from '../../../../shared/currencies.ts';
import { formatUnitPrice } from '../../../../shared/documents/price-format.ts';
import { breakEvenPrice } from '../../../../shared/pricing/tier-prices.ts';
import { AmountInput } from '../../../ui/amount-input.tsx';
import { Button, TextButton } from '../../../ui/button.tsx';
import { Field } from '../../../ui/field.tsx';
import { Remark, StatusLine } from '../../../ui/notes.tsx';
import styles from './landed-quote-panel.module.css';
import { amountText } from './pricing-state.ts';
import type { LinePricing } from './use-line-pricing.ts';

interface PriceCheckProps {
  pricing: LinePricing;
  qty: number;
  currency: Currency;
  /** To the field of this name, or to the fee settings. */
  onLeadTo: (field: string | undefined) => void;
}

/** What still keeps the user from answering for the price, and the button with which they do. */
export function PriceCheck({ pricing, qty, currency, onLeadTo }: PriceCheckProps) {
  const {
    edit,
    quote,
    formerCost,
    quotedPrice,
    blockers,
    isConfirmed,
    wasConfirmed,
    isWaiting,
    fault,
    retry,
  } = pricing;
  const floor = quote?.tiers.floor.unitPrice ?? 0;
  // A fault names its field: before that is put right, there is nothing to ask.
  const canRetry = !fault;
  return (
    <section className="stack" aria-label="价格确认检查">
      {blockers.length > 0 && !isWaiting && (
        <div className="stack" data-gap="tight">
          <p className="strong">还差 {blockers.length} 项，补齐后可确认价格</p>
          {blockers.map(({ key, message, field }) => (
            <p key={key} className="soft">
              {message}{' '}
              {key === 'calculation' && canRetry && <TextButton onClick={retry}>重试核算</TextButton>}
              {key !== 'calculation' && key !== 'exchange' && (
                <TextButton onClick={() => onLeadTo(field)}>{field ? '去填写' : '去配置费用'}</TextButton>
              )}
            </p>
          ))}
        </div>
      )}
      <div className={styles.confirm}>
        <div>
          {(blockers.length === 0 || isConfirmed) && (
            <StatusLine tone={isConfirmed || !wasConfirmed ? 'good' : 'attention'}>
              {isConfirmed
                ? `已确认 ${qty} 件 · ${currency} ${formatUnitPrice(quotedPrice ?? 0)} / 件`
                : wasConfirmed
                  ? '核算条件或单价已变更，请重新确认价格'
                  : '核算已完成，请确认本次价格'}
            </StatusLine>
          )}
        </div>
        <Field label="本次报价单价">
          <AmountInput
            unit={`${currency} / 件`}
            // One that was worked out goes on changing by itself.
            value={pricing.state.priceLevel ? null : quotedPrice}
            usual={quotedPrice}
            onChange={(price) => edit({ quotedPrice: amountText(price) })}
          />
        </Field>
        <Button
          kind={isConfirmed ? undefined : 'primary'}
          disabled={blockers.length > 0 || isConfirmed}
          onClick={pricing.confirm}
        >
          {isConfirmed ? '此价格已确认' : '确认此价格'}
        </Button>
      </div>
      {quote && formerCost !== undefined && (
        <Remark tone="attention">
          草稿中的价格确认时，保本价为{' '}
          {formatUnitPrice(breakEvenPrice({ ...quote, costPerUnit: formerCost }))}；按当前成本和汇率为{' '}
          {formatUnitPrice(breakEvenPrice(quote))}，请重新核对单价。
        </Remark>
      )}
      {quote?.exchange.warning && <Remark tone="attention">{quote.exchange.warning}</Remark>}
      {quote && quotedPrice !== null && quotedPrice < floor && (
        <Remark tone="attention">
          低于底线价 {formatUnitPrice(floor)}；保存时需要二次确认。
          {quotedPrice < breakEvenPrice(quote) && '当前价格低于保本价，将产生亏损。'}
        </Remark>
      )}
      {quote?.warnings.map((warning) => (
        <p key={warning} className="note">
          {warning}
        </p>
      ))}
    </section>
  );
}
