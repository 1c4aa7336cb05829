import { useQuery } from '@tanstack/react-query';
import { type KeyboardEvent, useState } from 'react';
import type { Currency } from '../../../shared/currencies.ts';
import { formatCost } from '../../../shared/documents/price-format.ts';
import type { DeliveryPlace } from '../../../shared/pricing/delivery-places.ts';
import { missingCostsOf } from '../../../shared/pricing/missing-costs.ts';
import { breakEvenPrice } from '../../../shared/pricing/tier-prices.ts';
import type { Product, ProductInput } from '../../../shared/products/product.ts';
import { apiClient } from '../../api/api-client.ts';
import { queries } from '../../api/query-table.ts';
import { AppLink } from '../../shell/app-link.tsx';
import { AmountInput } from '../../ui/amount-input.tsx';
import { CurrencySelect } from '../../ui/currency-select.tsx';
import { Field, Fields } from '../../ui/field.tsx';
import { Table } from '../../ui/lists/table.tsx';
import { AlertLine, Remark, StatusLine } from '../../ui/notes.tsx';
import { DeliveryPlaceSelect } from '../quotation/delivery-place-select.tsx';
import { LandedQuotePanel } from '../quotation/landed/landed-quote-panel.tsx';
import { ExchangeRateOverride } from './exchange-rate-override.tsx';

/** For whom the product is priced while it is looked at. */
export interface QuoteTerms {
  qty: number | null;
  currency: Currency;
  deliveryPlace: DeliveryPlace;
}

interface PricedProductProps {
  productId: string | undefined;
  /** As it stands in the form; absent while something in it is wrong. */
  input: ProductInput | undefined;
  terms: QuoteTerms;
}

/** What a unit costs, and the prices that follow. Read only. */
export function ProductCostPreview({ productId, input, terms }: PricedProductProps) {
  const { qty, currency, deliveryPlace } = terms;
  const { data: quote, error } = useQuery({
    queryKey: [...queries.landedQuotes.queryKey, 'product-cost', productId, input, terms],
    queryFn: () => {
      if (!input || !qty) throw new Error('请填写数量');
      return apiClient.landedPreview(input, { qty, currency, deliveryPlace, incoterm: 'FOB' }, productId);
    },
    enabled: Boolean(input && qty),
    retry: false,
  });
  if (!input) return <p className="soft">先补齐基础资料中的五项，再查看成本核算。</p>;
  const tiers = { floor: '底线', target: '目标', list: '挂牌' } as const;
  const sources: Record<string, string> = { template: '默认模板', estimate: '估算', tier: '成本阶梯' };
  return (
    <div className="stack">
      <p className="note">
        按 {qty ?? '—'} {input.unit}核算 · {currency} · 费用来源为统一模板与自动运价。本页只读。
      </p>
      {!quote && !error && <StatusLine busy>正在核算…</StatusLine>}
      {error && <AlertLine>{error.message}</AlertLine>}
      {quote && (
        <>
          {!quote.freight.included && deliveryPlace !== 'factory' && (
            <Remark tone="attention">
              运费未配置完整，当前报价不含运费。 <AppLink href="?view=profile#fees">配置费用模板</AppLink>
            </Remark>
          )}
          {quote.exchange.warning && <Remark tone="attention">{quote.exchange.warning}</Remark>}
          <Table aria-label="成本核算">
            <tbody>
              {quote.costItems.map(({ key, label, perUnit, source, provenance, note, missing }) => (
                <tr key={key} title={note}>
                  <td>{label}</td>
                  <td data-amount="">{missing ? '待询价' : formatCost(perUnit)}</td>
                  <td className="note">
                    {missing ? '未取得' : (sources[provenance === 'tier' ? provenance : source] ?? '已填写')}
                  </td>
                </tr>
              ))}
              {quote.commissionRate > 0 && (
                <tr>
                  <td>佣金</td>
                  <td data-amount="">{formatCost(breakEvenPrice(quote) - quote.costPerUnit)}</td>
                  <td className="note">{quote.commissionRate}%</td>
                </tr>
              )}
              <tr>
                <td className="strong">{missingCostsOf(quote).length > 0 ? '已知成本小计' : '保本价'}</td>
                <td data-amount="" className="strong">
                  {currency} {formatCost(breakEvenPrice(quote))}
                </td>
                <td className="note">
                  {missingCostsOf(quote).length > 0 ? '未含待询价费用' : '低于此价即亏损'}
                </td>
              </tr>
              {(Object.keys(tiers) as (keyof typeof tiers)[]).map((key) => (
                <tr key={key}>
                  <td>{tiers[key]}</td>
                  <td data-amount="">{formatCost(quote.tiers[key].unitPrice)}</td>
                  <td className="note">毛利率 {quote.tiers[key].marginPercent}%</td>
                </tr>
              ))}
            </tbody>
          </Table>
        </>
      )}
    </div>
  );
}

interface ProductQuotePreviewProps extends PricedProductProps {
  onTermsChange: (terms: QuoteTerms) => void;
  /** Nothing in the form is unsaved. */
  isSaved: boolean;
  onTiersSaved: (product: Product) => void;
}

/** The same calculation as in a quotation, to try prices on the product. */
export function ProductQuotePreview(props: ProductQuotePreviewProps) {
  const { productId, input, terms, onTermsChange, isSaved, onTiersSaved } = props;
  const { qty, currency, deliveryPlace } = terms;
  const [deliveryAddress, setDeliveryAddress] = useState('');
  const edit = (changes: Partial<QuoteTerms>) => onTermsChange({ ...terms, ...changes });
  return (
    <section className="stack" aria-label="报价预览" onKeyDown={keepFormUnsent}>
      <Fields>
        <DeliveryPlaceSelect value={deliveryPlace} onChange={(place) => edit({ deliveryPlace: place })} />
        <Field label="数量">
          <AmountInput whole value={qty} unit={input?.unit} onChange={(next) => edit({ qty: next })} />
        </Field>
        <Field label="报价币种">
          <CurrencySelect value={currency} onChange={(next) => edit({ currency: next })} />
        </Field>
      </Fields>
      {input ? (
        <LandedQuotePanel
          productId={productId}
          product={input}
          qty={qty ?? 0}
          currency={currency}
          deliveryPlace={deliveryPlace}
          deliveryAddress={deliveryAddress}
          onDeliveryAddressChange={setDeliveryAddress}
          onQtyChange={(next) => edit({ qty: next })}
          allowSavedActions={isSaved}
          onTiersSaved={onTiersSaved}
        />
      ) : (
        <p className="soft">先补齐基础资料，再查看报价预览。</p>
      )}
      <ExchangeRateOverride />
    </section>
  );
}

/** Prices are tried here: the Enter key after one of them would save the product around. */
function keepFormUnsent(event: KeyboardEvent<HTMLElement>) {
  const { key, target, currentTarget } = event;
  // React passes on what happens in windows opened from here, which have forms of their own.
  if (key === 'Enter' && target instanceof HTMLInputElement && currentTarget.contains(target)) {
    event.preventDefault();
  }
}
