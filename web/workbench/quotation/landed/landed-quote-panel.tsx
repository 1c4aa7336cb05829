import { memo, useRef, useState } from 'react';
import type { Product } from '../../../../shared/products/product.ts';
import { isSeaLeg } from '../../../../shared/quotation/typed-values.ts';
import { refreshPricing } from '../../../api/refresh.ts';
import { isRefusedAs } from '../../../api/request.ts';
import { AmountInput } from '../../../ui/amount-input.tsx';
import { Button } from '../../../ui/button.tsx';
import { Field, Fields } from '../../../ui/field.tsx';
import { Fold } from '../../../ui/fold.tsx';
import { leadTo } from '../../../ui/lead-to.ts';
import { AlertLine, Remark, StatusLine } from '../../../ui/notes.tsx';
import { PrivateMark } from '../../../ui/private-mark.tsx';
import { ExchangeRateOverride } from '../../products/exchange-rate-override.tsx';
import { FreightConfigurationModal, type FreightSection } from '../freight/freight-configuration-modal.tsx';
import { InlandFreightPanel } from '../freight/inland-freight-panel.tsx';
import { ConcessionNotes } from './concession-notes.tsx';
import { CostBreakdown } from './cost-breakdown.tsx';
import { ExchangeRateRow } from './exchange-rate-row.tsx';
import styles from './landed-quote-panel.module.css';
import { LeftOutValues } from './left-out-values.tsx';
import { NegotiationPlanPanel } from './negotiation-plan-panel.tsx';
import { PriceCheck } from './price-check.tsx';
import { PriceTiers } from './price-tiers.tsx';
import { amountText, overrideFields, typedAmount } from './pricing-state.ts';
import { QuantityTierPanel } from './quantity-tier-panel.tsx';
import { costsOf } from './quoted-price.ts';
import { SeaLeg } from './sea-leg.tsx';
import { type LinePricingNeeds, useLinePricing } from './use-line-pricing.ts';

interface LandedQuotePanelProps extends LinePricingNeeds {
  title?: string;
  onDeliveryAddressChange?: (address: string) => void;
  onTiersSaved?: (product: Product) => void;
  /** Quantity tiers and plans rest on the product as it is stored. */
  allowSavedActions?: boolean;
}

/**
 * What one product costs on its way to the customer, and the price that its owner answers for. A quotation has up to a
 * hundred: with functions that stay the same, only the one that is typed in is drawn again.
 */
export const LandedQuotePanel = memo(function LandedQuotePanel(props: LandedQuotePanelProps) {
  const { productId, qty, currency, deliveryPlace, deliveryAddress, allowSavedActions = true } = props;
  const pricing = useLinePricing(props);
  const { state, edit, quote, request, isCurrent, isWaiting, term } = pricing;
  const panel = useRef<HTMLElement>(null);
  const [configured, setConfigured] = useState<FreightSection>();
  const isFactory = deliveryPlace === 'factory';
  const canUseSaved = isCurrent && allowSavedActions && props.onQtyChange !== undefined;
  // While a field is empty there is nothing to ask, but what was typed for tiers and plans stays.
  const shownRequest = request ?? quote?.resolvedCalculation;

  function leadToField(label: string | undefined) {
    const control = label && controlNamed(panel.current, label);
    if (control) {
      leadTo(control);
      control.focus({ preventScroll: true });
    } else setConfigured(label ? (label.includes('海运') ? 'ocean' : 'freight') : 'shipment-fees');
  }

  return (
    <section ref={panel} className={styles.panel} aria-label="内部报价核算">
      <header className={styles.head}>
        <div className="grow">
          {props.title && <h2 className="heading clip">{props.title}</h2>}
          <p className="note">
            {qty} 件 · 内部核算 · {term} · {currency} / 件
          </p>
        </div>
        {/* Here it moves nothing: prices are worked out anew while the user is about to click. */}
        {isWaiting && <StatusLine busy>正在核算…</StatusLine>}
        <PrivateMark>成本仅自己可见</PrivateMark>
      </header>
      <div className={styles.body}>
        {pricing.error && (
          <div className="stack" data-gap="tight">
            <AlertLine>{pricing.error.message}</AlertLine>
            {quote && <StatusLine tone="attention">核算未完成，下方为上次结果，请修正后再确认。</StatusLine>}
            {/* A product's own page has it anyway. The rate row below needs a rate to begin with. */}
            {!props.product && isRefusedAs(pricing.error, 'EXCHANGE_RATE_UNAVAILABLE') && (
              <ExchangeRateOverride />
            )}
            {deliveryPlace === 'door' && (
              <div>
                <Button
                  size="small"
                  onClick={() =>
                    leadToField(
                      pricing.error?.message.includes('关税') && !state.dutyRatePercent
                        ? '进口关税率'
                        : '目的港费用',
                    )
                  }
                >
                  检查到门费用
                </Button>
              </div>
            )}
          </div>
        )}
        {!pricing.isConfirmed && <LeftOutValues pricing={pricing} />}
        {quote && !isFactory && <FreightBanners pricing={pricing} isSeaLeg={isSeaLeg(deliveryPlace)} />}
        {quote && <PriceTiers pricing={pricing} />}
        <PriceCheck pricing={pricing} qty={qty} currency={currency} onLeadTo={leadToField} />
        <div>
          <CostBreakdown quote={quote} isFactory={isFactory} />
          {quote?.exchangeRate && (
            <ExchangeRateRow
              exchange={quote.exchangeRate}
              disabled={!pricing.isAnswered}
              onPendingChange={pricing.setExchangePending}
            />
          )}
          {!isFactory && (
            <InlandFreightPanel
              value={state.freight}
              quote={quote}
              originFallback={originOf(pricing, props)}
              loadingPort={isSeaLeg(deliveryPlace) ? (state.ocean?.originPort ?? '') : undefined}
              loading={isWaiting}
              automaticTotals={pricing.totals}
              manualTotals={state.freightTotalsMode === 'manual'}
              onChange={(freight) => {
                edit({ freight });
                if (freight.destination !== state.freight.destination) {
                  props.onDeliveryAddressChange?.(freight.destination);
                }
              }}
              onManualTotalsChange={(isManual) => {
                const { totalCbm, totalKg, ...freight } = state.freight;
                const known = pricing.totals.totalCbm ? pricing.totals : quote?.resolvedCalculation.freight;
                edit({
                  freightTotalsMode: isManual ? 'manual' : 'automatic',
                  freight: {
                    ...freight,
                    ...(isManual && known?.totalCbm !== undefined && { totalCbm: known.totalCbm }),
                    ...(isManual && known?.totalKg !== undefined && { totalKg: known.totalKg }),
                  },
                });
              }}
              onConfigure={() => setConfigured('freight')}
            />
          )}
          {isSeaLeg(deliveryPlace) && (
            <SeaLeg
              pricing={pricing}
              deliveryPlace={deliveryPlace}
              deliveryAddress={deliveryAddress}
              onDeliveryAddressChange={props.onDeliveryAddressChange}
            />
          )}
          <Fold
            title="资金占用"
            summary={`${state.capitalDays ?? '—'} 天 · 年化 ${state.capitalRatePercent ?? '—'}%`}
          >
            <Fields>
              <Field label="资金占用天数">
                <AmountInput
                  unit="天"
                  value={state.capitalDays}
                  onChange={(capitalDays) => edit({ capitalDays })}
                />
              </Field>
              <Field label="资金年化">
                <AmountInput
                  unit="%"
                  value={state.capitalRatePercent}
                  onChange={(capitalRatePercent) => edit({ capitalRatePercent })}
                />
              </Field>
            </Fields>
          </Fold>
          <Fold title="调整本单费用（不修改产品）">
            <Fields>
              {Object.entries(overrideFields).map(
                ([field, { label, places }]) =>
                  places.includes(deliveryPlace) && (
                    <Field key={field} label={label}>
                      <AmountInput
                        unit={field !== 'insuranceRatePercent' && (pricing.costCurrency ?? '成本币种')}
                        placeholder="使用费用模板 / 自动运价"
                        value={typedAmount(state.overrides[field as keyof typeof overrideFields])}
                        onChange={(amount) =>
                          edit({ overrides: { ...state.overrides, [field]: amountText(amount) } })
                        }
                      />
                    </Field>
                  ),
              )}
            </Fields>
          </Fold>
          {quote && shownRequest && (
            <>
              <QuantityTierPanel
                productId={productId}
                request={shownRequest}
                costs={costsOf(quote)}
                disabled={!canUseSaved}
                floorMargin={quote.tiers.floor.marginPercent}
                onSaved={props.onTiersSaved}
                onApply={(tierQty, unitPrice) => pricing.apply({ qty: tierQty, unitPrice })}
              />
              <NegotiationPlanPanel
                productId={productId}
                request={shownRequest}
                costs={costsOf(quote)}
                currentPrice={pricing.quotedPrice}
                discount={typedAmount(state.discountPercent)}
                disabled={!canUseSaved}
                onApply={pricing.apply}
              />
            </>
          )}
          {state.concession && (
            <ConcessionNotes concession={state.concession} onChange={(concession) => edit({ concession })} />
          )}
        </div>
      </div>
      {configured && (
        <FreightConfigurationModal
          initialSection={configured}
          onClose={() => {
            setConfigured(undefined);
            void refreshPricing();
          }}
        />
      )}
    </section>
  );
});

type Pricing = ReturnType<typeof useLinePricing>;

function originOf({ quote, settings }: Pricing, { product }: LinePricingNeeds): string {
  const ownOrigin = settings?.business.origins.find(({ isDefault }) => isDefault)?.address;
  return (
    quote?.resolvedCalculation.freight?.origin || quote?.origin || product?.default_origin || ownOrigin || ''
  );
}

function FreightBanners({ pricing: { quote }, isSeaLeg }: { pricing: Pricing; isSeaLeg: boolean }) {
  if (!quote || quote.freight.included) return null;
  const { coverage, status } = quote.freight;
  const inland =
    status === 'unconfigured' ? '运费未配置，当前报价不含运费' : '运费未获取完整，当前报价不含运费';
  return (
    <>
      <Remark tone="attention">{isSeaLeg ? '海运费未获取，当前报价不含海运费' : inland}</Remark>
      {isSeaLeg && !coverage.inland.included && (
        <Remark tone="attention">内陆运费未配置或未获取，当前报价不含内陆运费</Remark>
      )}
    </>
  );
}

/** The first control whose name contains the label. */
function controlNamed(panel: HTMLElement | null, label: string): HTMLElement | undefined {
  const controls = panel?.querySelectorAll<HTMLInputElement>('input, select, button') ?? [];
  return [...controls].find((control) => {
    const labels = [...(control.labels ?? [])].map(({ textContent }) => textContent);
    const names = [control.ariaLabel, ...labels, control.localName === 'button' ? control.textContent : ''];
    return names.some((name) => name?.includes(label));
  });
}
