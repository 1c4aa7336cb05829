import { useState } from 'react';
import type { Currency } from '../../../shared/currencies.ts';
import { formatUnitPrice } from '../../../shared/documents/price-format.ts';
import type { EditConfirmation, PricingReviewSummary } from '../../../shared/documents/pricing-review.ts';
import { askInPlace } from '../../ui/bring-into-sight.ts';
import { Button } from '../../ui/button.tsx';
import { ConfirmDialog } from '../../ui/confirm-dialog.tsx';
import { Field, Input } from '../../ui/field.tsx';
import { PrivateMark } from '../../ui/private-mark.tsx';
import styles from './document-editor.module.css';

/** Shorter reasons give none. */
const LEAST_REASON = 4;

interface PriceReviewPanelProps {
  review: PricingReviewSummary;
  currency: Currency;
  busy: boolean;
  onRecalculate: () => void;
  onConfirm: (confirmation: EditConfirmation) => void;
}

/** What an edit does to the prices: its owner says yes to each risk before it is saved. */
export function PriceReviewPanel(props: PriceReviewPanelProps) {
  const { review, currency, busy, onRecalculate, onConfirm } = props;
  const { rows, paymentReview, belowFloor } = review;
  const [reason, setReason] = useState('');
  const [isAskedForFloor, setIsAskedForFloor] = useState(false);
  const isReasonShort = paymentReview !== null && reason.trim().length < LEAST_REASON;

  const confirm = (belowFloorConfirmed: boolean) =>
    onConfirm({
      priceConfirmed: true,
      belowFloorConfirmed,
      paymentCostConfirmed: paymentReview !== null,
      paymentCostReason: reason,
    });

  return (
    <section ref={askInPlace} className={styles.private} aria-label="价格改动核对">
      <div className="spread">
        <h3 className="heading">价格改动核对</h3>
        <PrivateMark>仅自己可见</PrivateMark>
      </div>
      {paymentReview && (
        <>
          <p>
            付款条件已变化：{paymentReview.before || '未填写'} → {paymentReview.after || '未填写'}
            。原资金占用天数：
            {paymentReview.capitalDays.join(' / ') || '无快照'}。请复核资金成本；账期不自动等于融资天数。
          </p>
          <Field label="保留原资金天数及价格的原因" hint={isReasonShort && `至少 ${LEAST_REASON} 个字`}>
            <Input
              maxLength={1000}
              value={reason}
              disabled={busy}
              onChange={({ target }) => setReason(target.value)}
            />
          </Field>
        </>
      )}
      {rows
        .filter(({ changed }) => changed)
        .map(({ index, suggestedPrice, quotedPrice, belowFloor: isBelow }) => (
          <p key={index} className={isBelow ? 'text-attention' : undefined}>
            第 {index + 1} 行：建议价 {suggestedPrice === null ? '—' : formatUnitPrice(suggestedPrice)} → 本次{' '}
            {formatUnitPrice(quotedPrice)} {currency}
            {isBelow && ' · 低于底线，保存需要二次确认'}
          </p>
        ))}
      <div className="row wrap">
        <Button
          kind="primary"
          disabled={busy || isReasonShort}
          onClick={() => (belowFloor ? setIsAskedForFloor(true) : confirm(false))}
        >
          确认此价格
        </Button>
        {paymentReview && (
          <Button kind="quiet" disabled={busy} onClick={onRecalculate}>
            回工作台复核资金成本
          </Button>
        )}
      </div>
      {isAskedForFloor && (
        <ConfirmDialog
          title="低于底线，再次确认"
          message="本次价格低于底线，仍要保存吗？"
          consequences={['低于保本价时将产生亏损。', '建议价与实际价格仅在内部留存。']}
          confirmLabel="确认低于底线保存"
          intent="save"
          onClose={() => setIsAskedForFloor(false)}
          onConfirm={() => {
            setIsAskedForFloor(false);
            confirm(true);
          }}
        />
      )}
    </section>
  );
}
