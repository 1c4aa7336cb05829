import type { Currency } from '../../../../shared/currencies.ts';
import { type DeliveryPlace, termForDelivery } from '../../../../shared/pricing/delivery-places.ts';
import type { Incoterm } from '../../../../shared/pricing/incoterm-fees.ts';
import type { CostItem } from '../../../../shared/pricing/landed-cost.ts';
import {
  type LandedQuoteRequest,
  landedQuoteRequestSchema,
} from '../../../../shared/pricing/quote-request.ts';
import {
  emptyPricingWorkbenchState,
  type PriceLevel,
  type PricingWorkbenchState,
} from '../../../../shared/quotation/pricing-state.ts';
import {
  emptyOcean,
  hasTypedCosts,
  isSeaLeg,
  keptTypedFor,
} from '../../../../shared/quotation/typed-values.ts';
import { fieldWords, type TypedFor } from '../../../format/field-words.ts';
import type { TypedLine } from './typed-line.ts';

/** While it is typed. */
export interface TypedPricing
  extends Omit<
    PricingWorkbenchState,
    'capitalDays' | 'capitalRatePercent' | 'concession' | 'priceLevel' | 'typedFor'
  > {
  capitalDays: number | null;
  capitalRatePercent: number | null;
  priceLevel?: PriceLevel | undefined;
  concession?: LandedQuoteRequest['concession'] | undefined;
}

/** What the quotation says of a line; all else is typed in the line's own panel. */
export interface PricedLine {
  qty: number;
  currency: Currency;
  /** Units of all lines of the shipment. */
  shipmentQty?: number | undefined;
  deliveryPlace: DeliveryPlace;
  deliveryAddress: string;
}

/** Of the whole shipment; what nobody knows is left out. */
export interface FreightTotals {
  totalCbm?: number | undefined;
  totalKg?: number | undefined;
}

/** Fees that can be typed for this quotation alone, with the places where they are charged. */
export const overrideFields = {
  inlandPerOrder: { label: '内陆运费 / 单', places: ['domestic', 'originPort', 'destinationPort', 'door'] },
  customsPerOrder: { label: '报关 / 单', places: ['originPort', 'destinationPort', 'door'] },
  portChargesPerOrder: { label: '港杂 / 单', places: ['originPort', 'destinationPort', 'door'] },
  insuranceRatePercent: { label: '保险费率 %', places: ['domestic', 'destinationPort', 'door'] },
} satisfies Partial<Record<keyof PricingWorkbenchState['overrides'], { label: string; places: string[] }>>;

const fieldLabels: Record<string, string> = {
  ...Object.fromEntries(Object.entries(overrideFields).map(([field, { label }]) => [field, label])),
  qty: '数量',
  capitalDays: '资金占用天数',
  capitalRatePercent: '资金年化',
  customMargin: '自定义毛利率',
  freight: '内陆运费资料',
  ocean: '海运航线',
  destinationPerOrder: '目的港费用',
  lastMilePerOrder: '末端派送费用',
  dutyRatePercent: '进口关税率',
  concession: '返点条款',
};

type Asked = { request: LandedQuoteRequest; fault?: never } | { request?: never; fault: string };

/** What to ask the server, or which field it would refuse. */
export function requestOf(
  state: TypedPricing,
  line: PricedLine & {
    incoterm: Incoterm;
    totals: FreightTotals;
    allowsCustomMargin: boolean;
    costCurrency?: Currency | null | undefined;
  },
): Asked {
  const { deliveryPlace, deliveryAddress, qty, currency, shipmentQty } = line;
  const { freight, overrides, concession, capitalDays, capitalRatePercent } = state;
  const { freightTotalsMode = 'automatic' } = state;
  const { totalCbm, totalKg } = freightTotalsMode === 'manual' ? freight : line.totals;
  const { data, error } = landedQuoteRequestSchema.safeParse(
    known({
      qty,
      currency,
      shipmentQty,
      freightTotalsMode,
      costCurrency: hasTypedCosts(state) ? line.costCurrency : undefined,
      deliveryPlace,
      incoterm: termForDelivery(deliveryPlace, line.incoterm),
      capitalDays,
      capitalRatePercent,
      concession,
      freight: known({
        ...freight,
        origin: deliveryPlace === 'factory' ? deliveryAddress : freight.origin,
        totalCbm,
        totalKg,
      }),
      // The server refuses any margin of one's own while the settings forbid it.
      customMargin: line.allowsCustomMargin ? amountOf(state.customMargin) : undefined,
      ...Object.fromEntries(Object.entries(overrides).map(([field, text]) => [field, amountOf(text)])),
      ...(isSeaLeg(deliveryPlace) && {
        ocean: state.ocean ?? emptyOcean,
        destinationPerOrder: amountOf(state.destinationPerOrder),
        lastMilePerOrder: amountOf(state.lastMilePerOrder),
        dutyRatePercent: amountOf(state.dutyRatePercent),
      }),
    } satisfies TypedFor<typeof landedQuoteRequestSchema>),
    { error: fieldWords },
  );
  if (data) return { request: data };
  const [issue] = error.issues;
  return { fault: `${fieldLabels[String(issue?.path[0])] ?? '核算条件'}：${issue?.message}` };
}

/** Without what nobody filled in: to leave a fee out is something else than to charge nothing. */
function known(fields: object): object {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined));
}

/** Where the user puts right that the freight in the price belongs to another way. */
export function routeField({ ocean = emptyOcean }: TypedPricing, deliveryPlace: DeliveryPlace): string {
  if (!isSeaLeg(deliveryPlace)) return '发货地';
  if (!ocean.originPort.trim()) return '起运港';
  return deliveryPlace === 'door' && ocean.destinationPort.trim() ? '确认此航线' : '目的港';
}

/** Of a text in the state, for a field of amounts. */
export const typedAmount = (text: string | undefined) => (text?.trim() ? Number(text) : null);
export const amountText = (amount: number | null) => (amount === null ? '' : String(amount));
const amountOf = (text: string | undefined) => typedAmount(text) ?? undefined;

/**
 * As drafts keep it, also what was typed for something else. Once the price is confirmed it is the user's own, and the costs
 * come with it.
 */
export function reportedState(
  state: TypedPricing,
  incoterm: Incoterm,
  costItems: CostItem[] | undefined,
  { typedFor, costCurrency }: Pick<TypedLine, 'typedFor' | 'costCurrency'>,
): PricingWorkbenchState {
  const { capitalDays, capitalRatePercent, freightTotalsMode = 'automatic' } = state;
  const { capitalDays: noDays, capitalRatePercent: usualRate } = emptyPricingWorkbenchState();
  return known({
    ...state,
    incoterm,
    freightTotalsMode,
    capitalDays: capitalDays ?? noDays,
    capitalRatePercent: capitalRatePercent ?? usualRate,
    priceLevel: costItems ? undefined : state.priceLevel,
    costItems,
    typedFor: keptTypedFor(state, typedFor, costCurrency),
  }) as PricingWorkbenchState;
}
