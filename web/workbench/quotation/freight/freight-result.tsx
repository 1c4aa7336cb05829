import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import type { FreightInput } from '../../../../shared/pricing/freight-input.ts';
import type { FreightEstimate } from '../../../../shared/pricing/freight-settings.ts';
import type { ReceiptedQuote } from '../../../../shared/pricing/owner-quote.ts';
import { formatGrouped } from '../../../../shared/rounding.ts';
import { apiClient } from '../../../api/api-client.ts';
import { refreshPricing } from '../../../api/refresh.ts';
import { AmountInput } from '../../../ui/amount-input.tsx';
import { Button, TextButton } from '../../../ui/button.tsx';
import { Field } from '../../../ui/field.tsx';
import { AlertLine } from '../../../ui/notes.tsx';

interface FreightResultProps {
  quote: ReceiptedQuote;
  input: FreightInput;
  disabled: boolean;
  onConfigure: () => void;
}

/** What the way costs, and how far that can be trusted. A forwarder's real price makes the next estimate better. */
export function FreightResult({ quote, input, disabled, onConfigure }: FreightResultProps) {
  const { freight, exchange } = quote;
  const { status, cost, range, bias, baseCost, basis, calibration, missing } = freight;
  const [isOpen, setIsOpen] = useState(false);
  const [actual, setActual] = useState<number | null>(null);
  const calibrating = useMutation({
    mutationFn: (price: number) => apiClient.calibrateFreight(input, price),
    onSettled: refreshPricing,
  });
  const expired = freight.estimate && <span className="text-attention"> 运价过期</span>;

  if (status === 'ready' && cost !== null) {
    return (
      <div className="stack" data-gap="tight">
        <p>
          运费 / 单 · CNY · {freight.source === 'manual' ? '已按实际价校准' : '自动估算'}{' '}
          <strong>{formatGrouped(cost, 2)}</strong>
          {expired}
          {range && (
            <span className="note">
              {' '}
              ±12% 区间 {formatGrouped(range.low, 2)}–{formatGrouped(range.high, 2)}
            </span>
          )}
        </p>
        <p className="note">{basis}</p>
        {bias !== null && baseCost !== null && (
          <p className="note">
            校准系数 {formatGrouped(bias, 4)} · 原算 {formatGrouped(baseCost, 2)}
          </p>
        )}
        {calibration && <CalibrationNote calibration={calibration} />}
        {freight.suggestion && (
          <p className="soft">
            凑单参考：{freight.suggestion} {freight.suggestionNote}
          </p>
        )}
        <div>
          <TextButton disabled={disabled} onClick={() => setIsOpen(!isOpen)}>
            用实际价校准
          </TextButton>
        </div>
        {isOpen && (
          <>
            <div className="row wrap" data-align="end">
              <Field label="货代实际报价">
                <AmountInput unit="CNY" value={actual} onChange={setActual} />
              </Field>
              <Button
                busy={calibrating.isPending}
                disabled={disabled || !actual}
                onClick={() => actual && calibrating.mutate(actual)}
              >
                {calibrating.isPending ? '正在记录…' : '记录并校准'}
              </Button>
            </div>
            <p className="note">只记住这个地区、距离档和运输方式的偏差，不修改运费模板单价。</p>
            {calibrating.error && <AlertLine>{calibrating.error.message}</AlertLine>}
          </>
        )}
      </div>
    );
  }
  if (status === 'ready') {
    return (
      <p>
        内陆运费 / 单 · {exchange.base} · 手填 <strong>{formatGrouped(knownInlandFreight(quote), 2)}</strong>
        {expired} <span className="note">{basis}</span>
      </p>
    );
  }
  const isUnconfigured = status === 'unconfigured';
  return (
    <div className="row wrap">
      <span className="soft">
        {isUnconfigured ? '运费 · 未配置' : '运费 · 未获取'}：
        {missing.join('；') || '填写线路与货物资料后计算；不使用默认运价。'}
      </span>
      {isUnconfigured && (
        <Button size="small" onClick={onConfigure}>
          去配置运费
        </Button>
      )}
    </div>
  );
}

/** Of the whole shipment, where it was typed or stands in the fee template: the quote holds the share of its line. */
export function knownInlandFreight({ resolvedCalculation }: ReceiptedQuote): number {
  const { qty, shipmentQty = qty, inlandPerOrder = 0 } = resolvedCalculation;
  return (inlandPerOrder * shipmentQty) / qty;
}

function CalibrationNote({ calibration }: { calibration: NonNullable<FreightEstimate['calibration']> }) {
  const { calculated, actual, deviationPercent, scope } = calibration;
  const sign = deviationPercent >= 0 ? '+' : '';
  return (
    <p className="note">
      系统估算 {formatGrouped(calculated, 2)}，实际 {formatGrouped(actual, 2)}，偏差 {sign}
      {formatGrouped(deviationPercent, 1)}%，已记录。适用：{scope}；模板单价未修改。
    </p>
  );
}
