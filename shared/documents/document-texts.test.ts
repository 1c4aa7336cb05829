import { expect, test } from 'vitest';
import { buildDocumentLine, buildDocumentPayload } from '../../test/builders/documents.ts';
import { customerRebateTerms } from '../pricing/customer-rebate.ts';
import { inCustomerUnits } from './customer-units.ts';
import { parseDocumentDefaults } from './document-defaults.ts';
import { documentSummary } from './document-summary.ts';

test('the text beside a document names three lines, the total, the freight and the file', () => {
  const lines = ['A', 'B', 'C', 'D', 'E'].map((model) => buildDocumentLine({ model }));
  const freightStatement = 'Freight included.\r\n\r\n  Valid for sea only.';
  const payload = buildDocumentPayload({ lines, total: 6250, freightStatement });
  expect(documentSummary({ type: 'QUOTATION', number: 'Q-20260701-001', payload }).split('\n')).toEqual([
    'A Steel bottle · 1,000 pcs · FOB 1.25 USD/pcs',
    'B Steel bottle · 1,000 pcs · FOB 1.25 USD/pcs',
    'C Steel bottle · 1,000 pcs · FOB 1.25 USD/pcs',
    '等 5 项 · TOTAL 6,250.00 USD · VALID 2026-07-16',
    'Freight included.',
    '  Valid for sea only.',
    'Q-20260701-001.pdf',
  ]);
  const packing = buildDocumentPayload({ freightStatement, lines: [buildDocumentLine({ model: '' })] });
  expect(documentSummary({ type: 'PL', number: 'PL-1', payload: packing })).toBe(
    ' Steel bottle · 1,000 pcs · 20 CTNS\nTOTAL 20 CTNS · 1.44 CBM\nPL-1.pdf',
  );
});

test.each([
  ['pt', '件', '1,000 pcs · FOB 1.25 USD/pcs'],
  ['en', '套', '1,000 sets · FOB 1.25 USD/sets'],
  ['es', '打', '1,000 dozen · FOB 1.25 USD/dozen'],
  ['zh', '件', '1,000 件 · FOB 1.25 USD/件'],
] as const)('a customer who reads "%s" buys by the unit "%s" as "%s"', (language, unit, text) => {
  const customerRebate = { confirmed: true, period: '', basis: '', settlement: '' } as const;
  const shippingTerms = customerRebateTerms({ annualQty: 5000, rebatePercent: 3, customerRebate }, unit);
  const payload = buildDocumentPayload({ language, shippingTerms, lines: [buildDocumentLine({ unit })] });
  expect(documentSummary({ type: 'QUOTATION', number: 'Q-1', payload })).toContain(text);
  const [, printed] = text.split('/');
  expect(inCustomerUnits(payload).shippingTerms).toContain(`Rebate: 5000 ${printed} accumulated; 3%.`);
});

test.each([
  [{ language: 'zh' }, '30% 定金，余款发货前付清'],
  [{ lineLevelHsCode: '7323' }, '30% T/T deposit, 70% before shipment'],
  [{ language: 'zh', payment: '' }, ''],
])('defaults stored as %j ask for payment with "%s"', (stored, payment) => {
  expect(parseDocumentDefaults(stored)).toMatchObject({ validityDays: 15, payment });
});

test.each([[null], [[]], [{ costs: 1 }]])('refuses %j as defaults', (value) => {
  expect(() => parseDocumentDefaults(value)).toThrow();
});
