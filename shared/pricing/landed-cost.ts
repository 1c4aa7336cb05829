import { roundScaled } from '../rounding.ts';
import { PricingRefusal } from './pricing-refusal.ts';

// What one unit costs before any margin: the invoiced price, less the export rebate, and all that is paid on its way.

const DEFAULT_VAT_PERCENT = 13;
const DEFAULT_CAPITAL_PERCENT = 6;

interface RebateInput {
  /** With VAT. */
  invoicedUnitPrice: number;
  vatRate?: number;
  rebateRate: number;
  /** A trading company gets the tax back; a manufacturer pays what is not refunded. */
  mode?: 'trade' | 'manufacture';
}

export function exportRebate(input: RebateInput) {
  const { invoicedUnitPrice, vatRate = DEFAULT_VAT_PERCENT, rebateRate, mode = 'trade' } = input;
  if (!isAmount(invoicedUnitPrice)) throw new PricingRefusal('含税采购价必须是非负数');
  if (!(rebateRate >= 0 && rebateRate <= 100)) throw new PricingRefusal('退税率必须在 0–100% 之间');
  if (!isAmount(vatRate)) throw new PricingRefusal('增值税率必须是非负数');
  const withoutVat = invoicedUnitPrice / (1 + vatRate / 100);
  const rebate = (withoutVat * rebateRate) / 100;
  const nonRefundable = mode === 'trade' ? 0 : (withoutVat * Math.max(0, vatRate - rebateRate)) / 100;
  return {
    invoicedUnitPrice: roundScaled(invoicedUnitPrice, 4),
    netPriceWithoutVat: roundScaled(withoutVat, 4),
    rebateUnitAmount: roundScaled(rebate, 4),
    netUnitCost: roundScaled(mode === 'trade' ? invoicedUnitPrice - rebate : withoutVat + nonRefundable, 4),
    effectiveRate: invoicedUnitPrice === 0 ? 0 : roundScaled((rebate / invoicedUnitPrice) * 100, 2),
    vatRate: roundScaled(vatRate, 2),
    rebateRate: roundScaled(rebateRate, 2),
    mode,
    nonRefundableUnitAmount: roundScaled(nonRefundable, 4),
  };
}

/** What an amount rests on, where its source alone doesn’t tell; "tier" is a product’s cost by quantity. */
export const costProvenances = ['input', 'template', 'lane', 'estimate', 'tier'] as const;

/** One line of what a unit costs. */
export interface CostItem {
  key: string;
  label: string;
  /** Negative for the rebate. */
  perUnit: number;
  /** Typed by the user, kept in the settings, or worked out from rates. */
  source: 'input' | 'template' | 'estimate';
  note?: string;
  provenance?: (typeof costProvenances)[number];
  /** Nobody has given it yet: its 0 is not a price. */
  missing?: boolean;
  /** Worked out from a rate that has expired, with the day on which it was confirmed and its last day. */
  estimate?: boolean;
  rateUpdatedAt?: string;
  expiredOn?: string;
}

interface CostChainInput {
  qty: number;
  exwInvoicedUnitPrice: number;
  vatRate?: number;
  rebateRate: number;
  taxMode?: 'trade' | 'manufacture';
  packagingPerUnit?: number;
  freightPerUnit?: number;
  inlandPerOrder?: number;
  customsPerOrder?: number;
  portChargesPerOrder?: number;
  insuranceRatePercent?: number;
  capitalRatePercent?: number;
  capitalDays?: number;
}

export function landedCostPerUnit(input: CostChainInput) {
  const { qty, exwInvoicedUnitPrice, vatRate, rebateRate, taxMode } = input;
  if (!Number.isInteger(qty) || qty < 1) throw new PricingRefusal('数量必须是大于 0 的整数');
  if (!isAmount(exwInvoicedUnitPrice)) throw new PricingRefusal('含税出厂价必须是非负数');
  const rebate = exportRebate({
    invoicedUnitPrice: exwInvoicedUnitPrice,
    rebateRate,
    ...(vatRate !== undefined && { vatRate }),
    ...(taxMode && { mode: taxMode }),
  });
  const packaging = given(input.packagingPerUnit);
  const freight = given(input.freightPerUnit);
  const inland = given(input.inlandPerOrder) / qty;
  const customs = given(input.customsPerOrder) / qty;
  const port = given(input.portChargesPerOrder) / qty;
  const insurance = ((rebate.netUnitCost + freight) * given(input.insuranceRatePercent)) / 100;
  const beforeCapital = rebate.netUnitCost + packaging + inland + customs + port + freight + insurance;
  const capitalRate = input.capitalRatePercent ?? DEFAULT_CAPITAL_PERCENT;
  const capitalDays = given(input.capitalDays);
  const capital = (((beforeCapital * given(capitalRate)) / 100) * capitalDays) / 365;

  const rebateNote =
    rebate.mode === 'trade'
      ? `不含税价 ${rebate.netPriceWithoutVat}，退税率按 HS Code 核定`
      : `不含税成本 ${rebate.netPriceWithoutVat}，征退之差 ${rebate.nonRefundableUnitAmount} 不予退还（按简化口径估算）`;
  const lines: [key: string, label: string, perUnit: number, source: CostItem['source'], note?: string][] = [
    ['exw', '含税出厂价', exwInvoicedUnitPrice, 'input'],
    ['rebate', `出口退税（${rebate.rebateRate}%）`, -rebate.rebateUnitAmount, 'input', rebateNote],
    ['packaging', '包装', packaging, 'input'],
    ['inland', '国内运输', inland, 'template', '按单摊到每件'],
    ['customs', '出口报关', customs, 'template'],
    ['port', '起运港杂费', port, 'template', '不含装船费'],
    ['freight', '国际运费', freight, 'estimate', '运价有时效，出单前需复核'],
    ['insurance', '保险', insurance, 'estimate'],
  ];
  if (capital > 0) {
    lines.push(['capital', '资金占用', capital, 'estimate', `${capitalRate}% 年化 × ${capitalDays} 天`]);
  }
  const items = lines.map(
    ([key, label, perUnit, source, note]): CostItem => ({
      key,
      label,
      perUnit: roundScaled(perUnit, 4),
      source,
      ...(note !== undefined && { note }),
    }),
  );
  const costPerUnit = roundScaled(
    items.reduce((sum, { perUnit }) => sum + perUnit, 0),
    4,
  );
  return {
    items,
    costPerUnit,
    totalCost: roundScaled(costPerUnit * qty, 4),
    rebate: {
      perUnit: rebate.rebateUnitAmount,
      total: roundScaled(rebate.rebateUnitAmount * qty, 4),
      rate: rebate.rebateRate,
    },
    fixedPerUnit: roundScaled(inland + customs + port, 4),
  };
}

function isAmount(value: number): boolean {
  return Number.isFinite(value) && value >= 0;
}

function given(value: number | undefined): number {
  return value !== undefined && Number.isFinite(value) ? value : 0;
}
