import ExcelJS from 'exceljs';
import { expect, test } from 'vitest';
import type { DocumentPayload } from '../../../shared/documents/document-payload.ts';
import type { DocumentType } from '../../../shared/documents/document-types.ts';
import type { DocumentExchangeRate } from '../../../shared/pricing/owner-quote.ts';
import { buildDocumentLine, buildDocumentPayload } from '../../../test/builders/documents.ts';
import { documentWorkbook } from './document-workbook.ts';

async function sheetOf(type: DocumentType, given: Partial<DocumentPayload>) {
  const payload = buildDocumentPayload({ validUntil: '2999-12-31', ...given });
  const workbook = new ExcelJS.Workbook();
  const bytes = await documentWorkbook({ type, number: 'D-1', payload });
  await workbook.xlsx.load(bytes as unknown as ExcelJS.Buffer);
  const sheet = workbook.getWorksheet(type);
  if (!sheet) throw new Error('The sheet has another name');
  const rows = sheet.getSheetValues().map((row) => (row as unknown[] | undefined)?.slice(1));
  return { sheet, rows: rows.slice(1) };
}

const exchangeRate: DocumentExchangeRate = {
  from: 'USD',
  to: 'CNY',
  rate: 7.1,
  source: 'manual',
  capturedAt: '2026-07-01T17:30:00.000Z',
};

test('an expired quotation says so first, then all that its PDF says', async () => {
  const line = {
    ...buildDocumentLine({ unitPrice: 12.5, subtotal: 12_500, incoterm: 'EXW' }),
    quantityPrices: [{ minQty: 2000, maxQty: null, unitPrice: 12 }],
    exwPrice: 777,
  };
  const { sheet, rows } = await sheetOf('QUOTATION', {
    validUntil: '2026-07-16',
    lines: [line],
    total: 12_500,
    bankName: '',
    bankAccount: '',
    buyer: { name: '=1+1', address: '', contact: '' },
    freightStatement: 'Freight not in\uFFFEcluded.\n\n Ocean freight not included.',
    shipment: '',
    leadTime: '',
    exchangeRate,
  });
  expect(rows).toEqual([
    ['EXPIRED — HISTORICAL REFERENCE ONLY / 已过期，仅供历史核对', 'D-1', '2026-07-16'],
    ['QUOTATION', 'D-1', 'USD'],
    ['SELLER / SHIPPER', 'Acme Export', '1 Harbour Road, Ningbo', 'sales@acme.example'],
    ['BUYER / CONSIGNEE', '=1+1', '', ''],
    expect.arrayContaining(['NO.', 'UNIT PRICE', 'AMOUNT', 'INCOTERMS 2020', 'HS Code']),
    [1, 'A100', 'Steel bottle', '500 ml', 1000, 'pcs', 12.5, 12_500, 'EXW', ''],
    ['TOTAL', 12_500],
    ['QUANTITY PRICING', 'A100'],
    ['QTY', 'UNIT PRICE', 'SAVING'],
    ['2000+ pcs', 'USD 12', '4%'],
    ['SWIFT', 'BKNBCN2N'],
    ['PAYMENT TERMS', '30% T/T deposit, 70% before shipment'],
    ['PORT OF LOADING', 'Ningbo'],
    ['EXW NAMED PLACE', 'Callao'],
    ['VALID UNTIL', '2026-07-16'],
    ['FREIGHT', 'Freight not included.'],
    [undefined, 'Ocean freight not included.'],
    ['COUNTRY OF ORIGIN', 'China'],
    ['TO BE CONFIRMED', 'To be confirmed: lead time.'],
    ['Exchange rate: 1 USD = 7.1000 CNY (as of 2026-07-02)'],
  ]);
  expect(sheet.getRow(5).font.bold).toBe(true);
  expect([sheet.getCell('G6').numFmt, sheet.getCell('H6').numFmt]).toEqual(['#,##0.00##', '#,##0.00']);
  expect([sheet.getColumn(3).width, sheet.getColumn(5).width]).toEqual([28, 18]);
});

test('a packing list tells of cartons and of no money', async () => {
  const { rows } = await sheetOf('PL', { language: 'zh', exchangeRate, leadTime: '', shipment: '' });
  expect(rows[3]).toHaveLength(14);
  expect(rows[4]?.slice(6)).toEqual([50, 20, '60 x 40 x 30 cm', 200, 240, 0.072, 1.44, '']);
  expect(rows[5]).toEqual(['TOTAL CARTONS', 20, 'TOTAL CBM', 1.44]);
  expect(rows.at(-1)).toEqual(['待补信息', '待补信息：交期。']);
  expect(JSON.stringify(rows)).not.toMatch(/BANK|1250|7\.1/);
});
