import type { Worksheet } from 'exceljs';
import { inCustomerUnits } from '../../../shared/documents/customer-units.ts';
import {
  type DocumentLine,
  type DocumentPayload,
  safeDocumentPayload,
} from '../../../shared/documents/document-payload.ts';
import { hasExchangeRate, hasPrices, type TradeDocument } from '../../../shared/documents/document-types.ts';
import { documentExchangeText } from '../../../shared/documents/exchange-rate-text.ts';
import { documentMissingText } from '../../../shared/documents/missing-information.ts';
import {
  amountNumberFormat,
  formatUnitPrice,
  unitPriceNumberFormat,
} from '../../../shared/documents/price-format.ts';
import { printedDestination } from '../../../shared/documents/printed-destination.ts';
import { quantityPriceExplanation, quotedQuantityPrices } from '../../../shared/documents/quantity-prices.ts';
import { isExpiredQuotation } from '../../../shared/documents/validity.ts';
import { freightStatementLines } from '../../../shared/pricing/freight-validity.ts';

type Exported = Pick<TradeDocument, 'type' | 'number' | 'payload'>;

/** The document as one plain sheet, for buyers and forwarders who work on in it. */
export async function documentWorkbook(record: Exported): Promise<Buffer> {
  const { type, number } = record;
  const payload = inCustomerUnits(safeDocumentPayload(record.payload));
  const { default: ExcelJS } = await import('exceljs');
  const workbook = new ExcelJS.Workbook();
  const sheet = workbook.addWorksheet(type);

  if (isExpiredQuotation({ type, payload })) {
    const marker = 'EXPIRED — HISTORICAL REFERENCE ONLY / 已过期，仅供历史核对';
    sheet.addRow([marker, number, payload.validUntil]);
  }
  sheet.addRow([type, number, payload.currency]);
  const { seller, buyer } = payload;
  sheet.addRow(['SELLER / SHIPPER', seller.name, seller.address, seller.contact]);
  sheet.addRow(['BUYER / CONSIGNEE', buyer.name, buyer.address, buyer.contact]);
  if (hasPrices(type)) addPriceTable(sheet, payload);
  else addPackingTable(sheet, payload);
  if (type === 'QUOTATION' && payload.showQuantityPrices) addQuantityPrices(sheet, payload);
  if (hasPrices(type)) addBank(sheet, payload);
  addTerms(sheet, payload);
  addFilled(sheet, [
    ["Buyer's Ref", payload.buyerReference],
    ['COUNTRY OF ORIGIN', payload.countryOfOrigin],
    ['LEAD TIME', payload.leadTime],
    [
      payload.language === 'zh' ? '待补信息' : 'TO BE CONFIRMED',
      documentMissingText({ ...payload, type }, payload.language),
    ],
  ]);
  const exchange = documentExchangeText(payload.exchangeRate, payload.language);
  if (exchange && hasExchangeRate(type)) sheet.addRow([exchange]);

  for (let column = 1; column <= sheet.columnCount; column += 1) {
    sheet.getColumn(column).width = column === 3 || column === 4 ? 28 : 18;
  }
  return Buffer.from(await workbook.xlsx.writeBuffer());
}

const goodsHeader = ['NO.', 'MODEL', 'DESCRIPTION', 'SPECIFICATION', 'QTY', 'UNIT'];

function addHeader(sheet: Worksheet, titles: string[]): void {
  sheet.addRow([...goodsHeader, ...titles]).font = { bold: true };
}

const goods = ({ model, name, specifications, quantity, unit }: DocumentLine, index: number) => [
  index + 1,
  model,
  name,
  specifications,
  quantity,
  unit,
];

function addPackingTable(sheet: Worksheet, payload: DocumentPayload): void {
  addHeader(sheet, [
    'QTY/CTN',
    'CARTONS',
    'CARTON SIZE',
    'N.W. (KG)',
    'G.W. (KG)',
    'CBM/CTN',
    'TOTAL CBM',
    'HS Code',
  ]);
  for (const [index, line] of payload.lines.entries()) {
    const { cartonQty, cartons, cartonSize, netWeight, grossWeight, cbm, totalCbm, lineLevelHsCode } = line;
    // A weight of 0 is one that nobody has filled in.
    const weights = [netWeight || null, grossWeight || null];
    const packing = [cartonQty, cartons, cartonSize, ...weights, cbm, totalCbm];
    sheet.addRow([...goods(line, index), ...packing, lineLevelHsCode]);
  }
  sheet.addRow(['TOTAL CARTONS', payload.totalCartons, 'TOTAL CBM', payload.totalCbm]);
}

function addPriceTable(sheet: Worksheet, payload: DocumentPayload): void {
  const amountFormat = amountNumberFormat(payload.currency);
  addHeader(sheet, ['UNIT PRICE', 'AMOUNT', 'INCOTERMS 2020', 'HS Code']);
  for (const [index, line] of payload.lines.entries()) {
    const { unitPrice, subtotal, incoterm, lineLevelHsCode } = line;
    const row = sheet.addRow([...goods(line, index), unitPrice, subtotal, incoterm, lineLevelHsCode]);
    row.getCell('G').numFmt = unitPriceNumberFormat(unitPrice);
    row.getCell('H').numFmt = amountFormat;
  }
  sheet.addRow(['TOTAL', payload.total]).getCell('B').numFmt = amountFormat;
}

function addQuantityPrices(sheet: Worksheet, { lines, currency, language }: DocumentPayload): void {
  const thisOrderMark = language === 'zh' ? '本单' : 'this order';
  for (const { quantityPrices, quantity, unit, unitPrice, model, name } of lines) {
    const { rows, explainDifference } = quotedQuantityPrices(quantityPrices, quantity, unitPrice);
    if (rows.length === 0) continue;
    sheet.addRow(['QUANTITY PRICING', model || name]);
    if (explainDifference) {
      sheet.addRow([quantityPriceExplanation(quantity, unit, unitPrice, currency, language)]);
    }
    sheet.addRow(['QTY', 'UNIT PRICE', 'SAVING']);
    for (const row of rows) {
      sheet.addRow([
        `${row.minQty}+ ${unit}${row.thisOrder ? ` · ${thisOrderMark}` : ''}`,
        `${currency} ${formatUnitPrice(row.unitPrice)}`,
        row.savingPercent === null ? '—' : `${row.savingPercent}%`,
      ]);
    }
  }
}

type Labelled = [label: string, value: string];
const filled = (fields: Labelled[]) => fields.filter(([, value]) => value.trim());

function addFilled(sheet: Worksheet, fields: Labelled[]): void {
  for (const field of filled(fields)) sheet.addRow(field);
}

function addBank(sheet: Worksheet, { bankName, bankAccount, swift }: DocumentPayload): void {
  const fields = filled([
    ['BANK NAME', bankName],
    ['ACCOUNT NO.', bankAccount],
    ['SWIFT', swift],
  ]);
  if (fields.length === 0) return;
  sheet.addRow([fields.map(([label]) => label).join(' / '), ...fields.map(([, value]) => value)]);
}

const destinationLabels = {
  factory: 'EXW NAMED PLACE',
  address: 'DELIVERY DESTINATION',
  port: 'PORT OF DESTINATION',
};

function addTerms(sheet: Worksheet, payload: DocumentPayload): void {
  const { kind, place } = printedDestination(payload);
  addFilled(sheet, [
    ['PAYMENT TERMS', payload.payment],
    ['SHIPMENT', payload.shipment],
    ['PORT OF LOADING', payload.loadingPort],
    [destinationLabels[kind], place],
    ['SHIPPING MARKS', payload.marks],
    ['VALID UNTIL', payload.validUntil],
    ['SHIPPING TERMS', payload.shippingTerms],
    ['DISPUTE RESOLUTION', payload.dispute],
    ['SETTLEMENT ARRANGEMENTS', payload.settlementInstructions],
  ]);
  for (const [index, line] of freightStatementLines(payload.freightStatement).entries()) {
    sheet.addRow([index === 0 ? 'FREIGHT' : null, line]);
  }
}
