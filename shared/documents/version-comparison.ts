import { formatGrouped } from '../rounding.ts';
import type { DocumentLine, DocumentParty, DocumentPayload } from './document-payload.ts';
import type { TradeDocument } from './document-types.ts';
import { documentMissingInfo } from './missing-information.ts';
import { formatUnitPrice } from './price-format.ts';
import { lineIdentity } from './quotation-family.ts';

// What changed between two versions of a document, the most important first.

export interface DocumentChange {
  label: string;
  /** Empty when there was nothing. */
  before: string;
  after: string;
  direction: 'changed' | 'up' | 'down';
  percentChange?: number;
}

type Labels<Fields> = [keyof Fields, string][];

const firstFields: Labels<DocumentPayload> = [
  ['payment', '付款方式'],
  ['leadTime', '交期'],
  ['validUntil', '有效期'],
  ['destination', '目的港'],
];
const lineFields: Labels<DocumentLine> = [
  ['model', '型号'],
  ['name', '品名'],
  ['specifications', '规格'],
  ['subtotal', '行金额'],
  ['cartonQty', '每箱数量'],
  ['cartonSize', '箱规'],
  ['cartonWeight', '每箱重量'],
  ['cbm', '每箱体积'],
  ['unitsPer20GP', '20GP 装载量'],
  ['unitsPer40HQ', '40HQ 装载量'],
  ['cartons', '箱数'],
  ['netWeight', '净重'],
  ['grossWeight', '毛重'],
  ['totalCbm', '行总体积'],
  ['mainImage', '产品图片'],
  ['quantityPrices', '数量阶梯价'],
  ['lineLevelHsCode', 'HS 编码'],
];
const partyFields: Labels<DocumentParty> = [
  ['name', '名称'],
  ['address', '地址'],
  ['contact', '联系信息'],
];
const otherFields: Labels<DocumentPayload> = [
  ['language', '单据语言'],
  ['currency', '币种'],
  ['issueDate', '单据日期'],
  ['total', '总额'],
  ['totalCartons', '总箱数'],
  ['totalCbm', '总体积'],
  ['shipment', '装运期'],
  ['loadingPort', '装运港'],
  ['marks', '唛头'],
  ['bankName', '收款行'],
  ['bankAccount', '收款账号'],
  ['swift', 'SWIFT'],
  ['shippingTerms', '装运条款'],
  ['dispute', '争议解决'],
  ['freightStatement', '运费说明'],
  ['showQuantityPrices', '显示阶梯价'],
  ['countryOfOrigin', '原产地'],
  ['buyerReference', '客户参考号'],
  ['exchangeRate', '汇率快照'],
  ['settlementInstructions', '收款安排'],
];

export function compareDocuments(older: TradeDocument, newer: TradeDocument): DocumentChange[] {
  const [before, after] = [older.payload, newer.payload];
  const pairs = pairLines(before.lines, after.lines);
  const fields = <Fields>(labels: Labels<Fields>, from?: Fields, to?: Fields, prefix = '') =>
    labels.map(([field, label]) => change(prefix + label, textOf(from?.[field]), textOf(to?.[field])));

  return [
    ...pairs.map((pair) => priceChange(pair, before.currency, after.currency)),
    ...pairs.map(({ prefix, from, to }) => change(`${prefix}数量`, quantityOf(from), quantityOf(to))),
    ...pairs.map(({ prefix, from, to }) =>
      change(`${prefix}贸易术语`, textOf(from?.incoterm), textOf(to?.incoterm)),
    ),
    ...fields(firstFields, before, after),
    ...pairs.flatMap(({ prefix, from, to }) => fields(lineFields, from, to, prefix)),
    ...fields(partyFields, before.seller, after.seller, '卖方'),
    ...fields(partyFields, before.buyer, after.buyer, '买方'),
    ...fields(otherFields, before, after),
    change('单据类型', older.type, newer.type),
    change('待补信息', missingOf(older), missingOf(newer)),
  ].filter((row) => row.before !== row.after);
}

const change = (label: string, before: string, after: string): DocumentChange => ({
  label,
  before,
  after,
  direction: 'changed',
});

interface LinePair {
  /** Says which line it is, where there are several. */
  prefix: string;
  from?: DocumentLine | undefined;
  to?: DocumentLine | undefined;
}

/** The lines of the same goods. Where a product stands several times, they meet in their order. */
function pairLines(before: readonly DocumentLine[], after: readonly DocumentLine[]): LinePair[] {
  const [older, newer] = [keyed(before), keyed(after)];
  const keys = [...new Set([...older.keys(), ...newer.keys()])];
  return keys.map((key) => {
    const [from, to] = [older.get(key), newer.get(key)];
    const line = to ?? from;
    return { prefix: keys.length > 1 && line ? `${line.model || line.name} ` : '', from, to };
  });
}

function keyed(lines: readonly DocumentLine[]): Map<string, DocumentLine> {
  const counts = new Map<string, number>();
  return new Map(
    lines.map((line) => {
      const identity = lineIdentity(line);
      const earlier = counts.get(identity) ?? 0;
      counts.set(identity, earlier + 1);
      return [`${identity}#${earlier}`, line];
    }),
  );
}

function priceChange(
  { prefix, from, to }: LinePair,
  oldCurrency: string,
  newCurrency: string,
): DocumentChange {
  const written = (currency: string, line?: DocumentLine) =>
    line ? `${currency} ${formatUnitPrice(line.unitPrice)}` : '—';
  const row = change(`${prefix}单价`, written(oldCurrency, from), written(newCurrency, to));
  if (!from || !to || oldCurrency !== newCurrency || from.unitPrice === to.unitPrice) return row;
  const difference = to.unitPrice - from.unitPrice;
  return {
    ...row,
    direction: difference > 0 ? 'up' : 'down',
    ...(from.unitPrice > 0 && { percentChange: oneDecimal((difference / from.unitPrice) * 100) }),
  };
}

const oneDecimal = (percent: number) => Number(formatGrouped(percent, 1).replaceAll(',', ''));

const quantityOf = (line?: DocumentLine) => (line ? `${formatGrouped(line.quantity, 0)} ${line.unit}` : '—');

const missingOf = ({ type, payload }: TradeDocument) =>
  documentMissingInfo({ ...payload, type })
    .flatMap(({ missing }) => missing)
    .join('、');

function textOf(value: unknown): string {
  if (value === undefined || value === null) return '';
  return typeof value === 'object' ? JSON.stringify(value) : String(value);
}
