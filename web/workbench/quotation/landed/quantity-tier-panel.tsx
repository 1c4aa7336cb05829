import { useMutation, useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import { formatUnitPrice } from '../../../../shared/documents/price-format.ts';
import type { LandedQuoteRequest } from '../../../../shared/pricing/quote-request.ts';
import type { Product } from '../../../../shared/products/product.ts';
import { quantityBandsSchema } from '../../../../shared/quotation/quantity-tiers.ts';
import { formatGrouped } from '../../../../shared/rounding.ts';
import { apiClient } from '../../../api/api-client.ts';
import { queries } from '../../../api/query-table.ts';
import { refreshPricing, refreshProducts } from '../../../api/refresh.ts';
import { AmountInput } from '../../../ui/amount-input.tsx';
import { Button } from '../../../ui/button.tsx';
import { Fold } from '../../../ui/fold.tsx';
import { Table } from '../../../ui/lists/table.tsx';
import { AlertLine, StatusLine } from '../../../ui/notes.tsx';

interface Row {
  qty: number | null;
  marginPercent: number | null;
}

const usualRows: Row[] = [
  { qty: 100, marginPercent: 10 },
  { qty: 500, marginPercent: 8 },
  { qty: 1000, marginPercent: 6 },
];

interface QuantityTierPanelProps {
  productId: string | undefined;
  request: LandedQuoteRequest;
  /** What the line costs now: answers that rested on other costs are gone. */
  costs: string;
  disabled: boolean;
  floorMargin: number;
  onSaved: ((product: Product) => void) | undefined;
  onApply: (qty: number, unitPrice: number) => void;
}

/** Three quantities with a price each, which the product is then sold at. */
export function QuantityTierPanel(props: QuantityTierPanelProps) {
  const { productId, request, costs, disabled, floorMargin, onSaved, onApply } = props;
  const [rows, setRows] = useState(usualRows);
  const { data: saved } = useQuery(queries.quantityPricing(productId));
  const bands = quantityBandsSchema.safeParse(rows).data;

  // An answer counts only for what it was asked for.
  const asked = JSON.stringify({ request, rows, costs });
  const pricing = useMutation({
    mutationFn: async ({ save }: { save: boolean; asked: string }) => {
      if (!productId || !bands) throw new Error('请先保存产品');
      return apiClient.quantityTiers(productId, request, bands, save);
    },
    async onSuccess({ product }, { save }) {
      if (!save) return;
      if (product) onSaved?.(product);
      await Promise.all([refreshProducts(), refreshPricing()]);
    },
  });
  const answer = pricing.variables?.asked === asked ? pricing.data : undefined;
  const isBelowFloor = (index: number) =>
    Boolean(answer?.rows[index]?.belowFloor) || (rows[index]?.marginPercent ?? floorMargin) < floorMargin;
  const canAsk = Boolean(productId && bands) && !disabled;
  const start = (save: boolean) => pricing.mutate({ save, asked });

  return (
    <Fold title="按数量生成阶梯">
      <p className="note">
        每档按该数量重新核算票费与成本。价格币种：{request.currency}。低于当前报价底线的档位禁止保存。
      </p>
      {(!productId || disabled) && (
        <p className="soft">请先保存产品修改并等待当前核算完成，再生成销售阶梯。</p>
      )}
      <Table>
        <thead>
          <tr>
            <th>数量</th>
            <th>目标毛利 %</th>
            <th>成本 / 单价 / 毛利</th>
          </tr>
        </thead>
        <tbody>
          {rows.map((row, index) => {
            const change = (changes: Partial<Row>) => setRows(rows.with(index, { ...row, ...changes }));
            const priced = answer?.rows[index];
            return (
              <tr key={index}>
                <td>
                  <AmountInput
                    whole
                    aria-label={`第 ${index + 1} 档数量`}
                    value={row.qty}
                    onChange={(qty) => change({ qty })}
                  />
                </td>
                <td>
                  <AmountInput
                    aria-label={`第 ${index + 1} 档毛利率`}
                    value={row.marginPercent}
                    onChange={(marginPercent) => change({ marginPercent })}
                  />
                </td>
                <td>
                  {priced
                    ? `${formatUnitPrice(priced.costPerUnit)} / ${formatUnitPrice(priced.unitPrice)} / ${formatGrouped(priced.actualMargin, 2)}%`
                    : '—'}
                  {isBelowFloor(index) && <p className="text-bad">低于底线 {floorMargin}%，禁止保存</p>}
                </td>
              </tr>
            );
          })}
        </tbody>
      </Table>
      {!bands && <p className="text-bad">数量须为递增的正整数，毛利率须为 0–100%（不含 100）。</p>}
      {[...new Set(answer?.rows.flatMap(({ warnings }) => warnings))].map((warning) => (
        <p key={warning} className="note">
          {warning}
        </p>
      ))}
      {pricing.error && pricing.variables.asked === asked && <AlertLine>{pricing.error.message}</AlertLine>}
      <div className="row wrap">
        <Button busy={pricing.isPending} disabled={!canAsk} onClick={() => start(false)}>
          生成预览
        </Button>
        <Button
          disabled={!canAsk || !answer || pricing.isPending || rows.some((_, index) => isBelowFloor(index))}
          onClick={() => start(true)}
        >
          保存到产品阶梯价
        </Button>
        {answer?.saved && <StatusLine tone="good">已保存 3 档销售阶梯；产品成本未修改</StatusLine>}
      </div>
      {saved && (
        <div className="stack" data-gap="tight">
          <p className="strong">已保存的销售阶梯 · {saved.currency}</p>
          <p className="note">历史报价条件供参考；采用后按当前费用重新核算并再次确认。</p>
          {saved.rows.map(({ qty, unitPrice, actualMargin }) => (
            <div key={qty} className="row wrap">
              {qty} 件 · {formatUnitPrice(unitPrice)} · 生成时毛利 {formatGrouped(actualMargin, 2)}%
              <Button
                size="small"
                disabled={
                  disabled ||
                  saved.currency !== request.currency ||
                  saved.request.deliveryPlace !== request.deliveryPlace
                }
                onClick={() => onApply(qty, unitPrice)}
              >
                采用此档
              </Button>
            </div>
          ))}
        </div>
      )}
    </Fold>
  );
}
