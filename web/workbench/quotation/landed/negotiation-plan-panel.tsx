import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import { formatUnitPrice } from '../../../../shared/documents/price-format.ts';
import type { LandedQuoteRequest } from '../../../../shared/pricing/quote-request.ts';
import type { NegotiationPlan } from '../../../../shared/quotation/negotiation-input.ts';
import { formatGrouped } from '../../../../shared/rounding.ts';
import { apiClient } from '../../../api/api-client.ts';
import { AmountInput } from '../../../ui/amount-input.tsx';
import { Button } from '../../../ui/button.tsx';
import { Field, Fields, Input } from '../../../ui/field.tsx';
import { Fold } from '../../../ui/fold.tsx';
import { AlertLine } from '../../../ui/notes.tsx';

interface NegotiationPlanPanelProps {
  productId: string | undefined;
  request: LandedQuoteRequest;
  /** What the line costs now: plans that rested on other costs are gone. */
  costs: string;
  currentPrice: number | null;
  /** In percent, as the customer asks for it. */
  discount: number | null;
  disabled: boolean;
  onApply: (plan: Extract<NegotiationPlan, { available: true }>) => void;
}

/** The customer asks for less: what the seller could ask for in return. */
export function NegotiationPlanPanel(props: NegotiationPlanPanelProps) {
  const { productId, request, costs, currentPrice, discount, disabled, onApply } = props;
  const [packaging, setPackaging] = useState({ description: '', perUnit: null as number | null });
  const [production, setProduction] = useState({ leadTime: '', invoicedUnitPrice: null as number | null });

  // Half an exchange is none.
  const { perUnit } = packaging;
  const { invoicedUnitPrice } = production;
  const description = packaging.description.trim();
  const leadTime = production.leadTime.trim();
  const input = {
    request,
    currentUnitPrice: currentPrice ?? 0,
    discountPercent: discount ?? 0,
    ...(description && perUnit !== null && { packaging: { description, perUnit } }),
    ...(leadTime && invoicedUnitPrice !== null && { production: { leadTime, invoicedUnitPrice } }),
  };
  const asked = JSON.stringify([input, costs]);
  const planning = useMutation({
    mutationFn: (from: { id: string; input: typeof input; asked: string }) =>
      apiClient.negotiationPlans(from.id, from.input),
  });
  const isAnswered = planning.variables?.asked === asked;
  const canAsk = !disabled && Boolean(currentPrice) && discount !== null && discount < 100;

  return (
    <Fold title="客户要降价，怎么办">
      <p className="note">
        复用上方降幅；按真实成本和数量阶梯计算交换条件。包装及交期数据均以供应商确认值为准，仅用于本次报价。
      </p>
      <Fold title="补充可交换条件（可选）">
        <Fields>
          <Field label="替代包装名称">
            <Input
              maxLength={500}
              value={packaging.description}
              onChange={({ target }) => setPackaging({ ...packaging, description: target.value })}
            />
          </Field>
          <Field label="替代包装成本 / 件（成本币种）">
            <AmountInput value={perUnit} onChange={(cost) => setPackaging({ ...packaging, perUnit: cost })} />
          </Field>
          <Field label="新交期">
            <Input
              maxLength={500}
              placeholder="例如 40 天"
              value={production.leadTime}
              onChange={({ target }) => setProduction({ ...production, leadTime: target.value })}
            />
          </Field>
          <Field label="新含税单价（成本币种）">
            <AmountInput
              value={invoicedUnitPrice}
              onChange={(price) => setProduction({ ...production, invoicedUnitPrice: price })}
            />
          </Field>
        </Fields>
      </Fold>
      {!productId && <p className="soft">先保存产品，再计算应对方案。</p>}
      {planning.error && isAnswered && <AlertLine>{planning.error.message}</AlertLine>}
      <div>
        <Button
          busy={planning.isPending}
          disabled={!productId || !canAsk}
          onClick={() => productId && planning.mutate({ id: productId, input, asked })}
        >
          {planning.isPending ? '正在核算方案…' : '给我方案'}
        </Button>
      </div>
      {isAnswered &&
        planning.data?.plans.map((plan) => (
          <div key={plan.kind} className="spread">
            <div className="grow">
              <p className="strong">{plan.name}</p>
              <p className="soft">{plan.available ? plan.detail : plan.reason}</p>
              {plan.available && (
                <p className={plan.belowFloor ? 'text-attention' : 'note'}>
                  {formatUnitPrice(plan.unitPrice)} {request.currency} · 毛利{' '}
                  {formatGrouped(plan.marginPercent, 2)}% ·{' '}
                  {plan.belowFloor ? '低于底线；生成报价时须二次确认' : '未低于底线'}
                </p>
              )}
            </div>
            <Button
              size="small"
              disabled={disabled || !plan.available}
              onClick={() => plan.available && onApply(plan)}
            >
              采用
            </Button>
          </div>
        ))}
    </Fold>
  );
}
