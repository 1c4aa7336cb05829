import { expect, test } from 'vitest';
import { buildDocumentLine, buildDocumentPayload } from '../../test/builders/documents.ts';
import { documentDisplayText } from './display-text.ts';
import type { DocumentPayload } from './document-payload.ts';
import type { DocumentType, TradeDocument } from './document-types.ts';
import { documentMissingInfo, documentMissingText } from './missing-information.ts';
import { changedLine } from './packing-figures.ts';
import { printedDestination } from './printed-destination.ts';
import { quotationIdentity, quoteDocuments } from './quotation-family.ts';
import { documentDay, documentValidity, isExpiredQuotation, quotationExpiryMessage } from './validity.ts';
import { compareDocuments } from './version-comparison.ts';

const document = (
  payload: Partial<DocumentPayload> = {},
  given: Partial<TradeDocument> = {},
): TradeDocument => ({
  id: 'q1',
  type: 'QUOTATION',
  number: 'Q-1',
  revision: 1,
  rootId: given.id ?? 'q1',
  parentId: null,
  quoteId: 'q1',
  contactId: 'contact',
  conversationId: 'chat',
  accountId: 'account',
  status: 'draft',
  messageId: null,
  createdAt: '2026-07-01T00:00:00.000Z',
  canRetry: false,
  deletedAt: null,
  createdBy: '',
  payload: buildDocumentPayload(payload),
  ...given,
});

test('a quotation holds to the end of its last day in China; an invoice does not expire', () => {
  const today = documentDay('2026-07-16T17:00:00Z');
  expect(today).toBe('2026-07-17');
  const until = (validUntil: string) => documentValidity(document({ validUntil }), today);
  expect(until('2026-07-17')).toEqual({ days: 0, expired: false, expiring: true });
  expect(until('2026-07-16')).toEqual({ days: -1, expired: true, expiring: false });
  expect(until('2026-07-21')).toEqual({ days: 4, expired: false, expiring: false });
  expect(quotationExpiryMessage(document(), today)).toBe('此报价已于 2026-07-16 过期，请先续报再出单');
  expect(isExpiredQuotation(document({}, { type: 'PI' }), today)).toBe(false);
});

const noBank = { bankName: '', bankAccount: '' };
const noPorts = { loadingPort: '', destination: ' ' };
test.each<[DocumentType, Partial<DocumentPayload>, string[]]>([
  ['PI', {}, []],
  ['PI', noBank, ['settlement']],
  ['QUOTATION', noBank, []],
  ['CONTRACT', { ...noBank, settlementInstructions: 'L/C' }, []],
  ['PI', { payment: '' }, ['payment']],
  ['PL', { payment: '' }, []],
  ['QUOTATION', noPorts, ['loadingPort']],
  ['QUOTATION', { ...noPorts, lines: [buildDocumentLine({ incoterm: 'CIF' })] }, ['destination']],
  ['QUOTATION', { ...noPorts, lines: [buildDocumentLine({ incoterm: 'EXW' })] }, ['destination']],
  ['PI', { loadingPort: '', lines: [buildDocumentLine({ incoterm: 'EXW' })] }, []],
  ['PI', { ...noPorts, lines: [buildDocumentLine({ incoterm: 'FCA' })] }, ['loadingPort']],
  ['PI', { loadingPort: '', lines: [buildDocumentLine({ incoterm: 'FCA' })] }, []],
  ['PL', { leadTime: '' }, []],
  ['PL', { leadTime: '', shipment: '' }, ['leadTime']],
])('a %s with %j lacks %j', (type, given, keys) => {
  const issues = documentMissingInfo({ ...buildDocumentPayload(given), type });
  expect(issues.map(({ key }) => key)).toEqual(keys);
});

test('a buyer’s name is missed in every document that has a buyer', () => {
  const { buyer, ...payload } = { ...buildDocumentPayload(), type: 'PL' as const };
  expect(documentMissingInfo(payload)).toEqual([]);
  expect(documentMissingInfo({ ...payload, buyer: { ...buyer, name: ' ' } })).toMatchObject([
    { key: 'buyer' },
  ]);
});

test('what is missing is told in the language of the document', () => {
  const seller = { name: '', address: '', contact: 'x' };
  const payload = { ...buildDocumentPayload({ seller, payment: '' }), type: 'PI' as const };
  expect(documentMissingText(payload, 'ru')).toBe(
    'To be confirmed: seller company name; seller address; payment terms.',
  );
  expect(documentMissingText(payload, 'zh')).toBe('待补信息：公司名、地址、付款条款。');
});

test('the comparison tells of prices first, and names the line where there are several', () => {
  const old = document({ lines: [buildDocumentLine({ unitPrice: 1.2 })] });
  const cheaper = { lines: [buildDocumentLine({ unitPrice: 1.08 })], payment: 'L/C at sight' };
  expect(compareDocuments(old, document(cheaper))).toEqual([
    { label: '单价', before: 'USD 1.20', after: 'USD 1.08', direction: 'down', percentChange: -10 },
    expect.objectContaining({ label: '付款方式', after: 'L/C at sight' }),
  ]);
  expect(compareDocuments(old, document({ ...cheaper, currency: 'EUR' }))[0]).toEqual({
    label: '单价',
    before: 'USD 1.20',
    after: 'EUR 1.08',
    direction: 'changed',
  });
  const second = buildDocumentLine({ quantity: 5 });
  const longer = compareDocuments(old, document({ lines: [...old.payload.lines, second] }));
  expect(longer.slice(0, 2)).toMatchObject([
    { label: 'A100 单价', before: '—', after: 'USD 1.25' },
    { label: 'A100 数量', before: '—', after: '5 pcs' },
  ]);
});

test('a quotation is known by its goods, and leads to the latest of each formal document', () => {
  const [p, q] = [
    buildDocumentLine({ productId: 'P' }),
    buildDocumentLine({ model: '', name: 'Q', quantity: 5 }),
  ];
  expect(quotationIdentity([q, p, q])).toBe('["P","Q"]');
  expect(quotationIdentity([p, q])).toBe('["P","Q"]');

  const quotation = document();
  const invoice = { type: 'PI', rootId: 'i1' } as const;
  const found = quoteDocuments(
    [
      quotation,
      document({}, { ...invoice, id: 'i2', revision: 2 }),
      document({}, { ...invoice, id: 'i1' }),
      document({}, { type: 'PL', id: 'gone', deletedAt: '2026-07-02T00:00:00.000Z' }),
      document({}, { type: 'PL', id: 'other', quoteId: 'q9' }),
      document({}, { type: 'PL', id: 'packing', quoteId: 'q9', parentId: 'q1' }),
    ],
    quotation,
  );
  expect(found.map(({ id }) => id)).toEqual(['i2', 'packing']);
});

test('Chinese and Latin writing stand a blank apart', () => {
  expect(documentDisplayText('型号A100，100%棉 50 支 a\u0301')).toBe('型号 A100，100% 棉 50 支 á');
});

test.each([
  [{ quantity: 250 }, { cartons: 11, grossWeight: 137.5, totalCbm: 0.55 }],
  [{ cartonQty: 0 }, { cartons: 0, grossWeight: 0, totalCbm: 0 }],
  [
    { quantity: 250, unit: '箱' },
    { cartons: 250, grossWeight: 3125, totalCbm: 12.5 },
  ],
  [{ cartons: 6 }, { cartons: 6, grossWeight: 75, totalCbm: 0.3 }],
  [{ cbm: 0.1 }, { grossWeight: 70, totalCbm: 0.5 }],
  [{ grossWeight: 71 }, { grossWeight: 71, totalCbm: 0.25 }],
])('what follows from %j for the cartons of a line', (changes, figures) => {
  const packing = { quantity: 100, cartonQty: 24, cartonWeight: 12.5, cbm: 0.05 };
  // The weight was typed: the scales know better.
  const line = buildDocumentLine({ ...packing, cartons: 5, grossWeight: 70, totalCbm: 0.25 });
  expect(changedLine(line, changes)).toMatchObject({ ...changes, ...figures });
});

test.each([
  ['EXW', 'Ningbo', { kind: 'factory', place: 'Ningbo' }],
  ['FOB', 'ningbo ', { kind: 'port', place: '' }],
  ['CIF', 'Callao', { kind: 'port', place: 'Callao' }],
  ['DAP', 'Av. Grau 1, Lima', { kind: 'address', place: 'Av. Grau 1, Lima' }],
] as const)(
  'what is delivered %s from Ningbo to %s goes to its own kind of place',
  (incoterm, destination, printed) => {
    const lines = [buildDocumentLine({ incoterm })];
    expect(printedDestination(buildDocumentPayload({ lines, destination }))).toEqual(printed);
  },
);
