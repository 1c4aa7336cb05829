import { expect, test } from 'vitest';
import type { BusinessAuthorization } from '../../../../shared/reception/business-records.ts';
import { receptionSafeText } from '../../ai-models/text-safety.ts';
import { type AuthorizationContext, authorizeReceptionReply } from './authorized-answers.ts';
import { requiredQuantity } from './context-ledger.ts';
import { receptionProductOrder, referencedProduct } from './conversation-reading.ts';
import { asksForAttachment, requiresReceptionHuman } from './customer-texts.ts';
import { parseReceptionDecision } from './model-decision.ts';
import { avoidRepeatedReceptionQuestion, knownReceptionRequirements } from './repeated-questions.ts';
import { ungroundedReceptionClaim } from './reply-checks.ts';

const products = ['A1', 'A100', 'B2'].map((model) => ({ id: `id of ${model}`, model }));
const customer = (body: string) => ({ direction: 'inbound', messageType: 'text', body }) as const;
const agent = (body: string) => ({ direction: 'outbound', messageType: 'text', body }) as const;

test.each([
  [[customer('I want the A100')], 'A100'],
  [[agent('We have B2 and A1'), customer('the second one please')], 'A1'],
  [[agent('We have B2 and A1'), customer('第2款')], 'A1'],
  [[agent('We have B2 and A1'), customer('B2?'), customer('不要第二款')], 'B2'],
  [[customer('A1 or B2?')], undefined],
  [[customer('not the 1st, thanks')], 'B2'],
  [[customer('No, not A1')], undefined],
  [[customer('How are you?')], 'B2'],
])('%j is about %s', (messages, model) => {
  const order = receptionProductOrder(products, messages, ['id of A100', 'gone']);
  expect(referencedProduct(products, order, messages, 'id of B2')).toBe(model && `id of ${model}`);
});

test.each([
  [['500 pcs', 'not 500 pcs, 800 pcs'], { value: 800, unit: 'piece' }],
  [['500pcs', 'Thanks'], { value: 500, unit: 'piece' }],
  [['500 pcs', '✎ 50 pcs'], { value: 50, unit: 'piece' }],
  [['500 pcs', '✎ 50'], undefined],
  [['1,200 公斤'], { value: 1200, unit: 'kg' }],
  // Thousands in Madrid, two and a half in London; but nobody sells half a piece.
  [['800 pcs', '2.500 kg'], undefined],
  [['800 pcs', '2.500 Stück, nicht 500 Stück'], { value: 2500, unit: 'piece' }],
  [['Do you have 300 DS-16 sets?'], { value: 300, unit: 'set' }],
  [['500 pcs', '300 pcs or 400 pcs'], undefined],
])('%j asks for %j', (bodies, quantity) => {
  expect(requiredQuantity(bodies.map(customer))).toEqual(quantity);
});

test.each([
  [
    'What quantity do you need? What is the destination?',
    'What packaging do you need?',
    { product: true, quantity: true },
  ],
  ['What quantity do you need?', 'Which product model do you need?', { product: false, quantity: true }],
  ['What is the destination port?', 'What is the destination port?', { product: true, quantity: true }],
])('%s becomes %s for a customer who has said it', (reply, expected, { product, quantity }) => {
  const known = knownReceptionRequirements([customer('500 pcs to Germany')], product, quantity, {});
  expect(avoidRepeatedReceptionQuestion(reply, known, 'th').reply).toBe(expected);
});

test.each([
  ['We cannot confirm the price yet, but we offer USD 5', true],
  ['You get an answer within 24 hours', true],
  ['The lamp costs INR 500', true],
  ['It is 5 euros each', true],
  ['Please try 5 samples', false],
  ['我们有现货', true],
  ['The lamp is CE certified', true],
  ['Which lamp do you need?', false],
  ['We cannot confirm the delivery time yet.', false],
])('%s promises something: %s', (reply, promises) => {
  expect(ungroundedReceptionClaim(reply, [], '')).toBe(promises);
});

test.each([
  ['I need 500 pcs', '已记下 500 件', false],
  ['I need 500 pcs', '已记下 600 件', true],
  ['I need 500 pcs', '已记下 2.500 件', true],
  ['I need 500 pcs', 'We noted 500 pcs, MOQ 500 pcs', true],
  ['I need 500 pcs', 'Noted: 500 sets', true],
  ['Necesito 500 unidades', 'Anotado: 500 unidades. ¿Cuál es el puerto de destino?', false],
  ['Necesito 500 unidades', 'Para las 500 unidades del A1, ¿qué color prefiere?', false],
  ['Necesito 500 unidades', '500 unidades a 4, ¿de acuerdo?', true],
  ['Il me faut 500 pièces', 'C’est noté : 500 pièces', false],
  ['Il me faut 500 pièces', 'Pouvez-vous nous dire le port pour les 500 pièces ?', false],
  ['Нужно 500 шт', 'Все 500 штук одного цвета?', false],
  ['500個お願いします', '500個、承知しました。', false],
  ['أحتاج 500 قطعة', 'هل تريد 500 قطعة بنفس اللون؟', false],
  ['I need 500 pcs', 'We can do 500 pcs', true],
  ['I need 500 pcs', 'We can do 500 pcs, which colour?', true],
])('to "%s", "%s" says more than the customer: %s', (customer, reply, claims) => {
  expect(ungroundedReceptionClaim(reply, products as never, customer)).toBe(claims);
});

test('money that goes back or elsewhere is for a person, and so is a file that nobody has', () => {
  const forPerson = [
    'I want a refund',
    'Quiero un reembolso',
    '更换一下你们的账户',
    'حساب بنكي',
    '은행 계좌',
  ];
  expect([...forPerson, 'I bank on you'].map(requiresReceptionHuman)).toEqual([
    true,
    true,
    true,
    true,
    true,
    false,
  ]);
  const wantsFile = ['please send the PDF', '发一下电子图册', 'Can you attach the catalogue  file', 'pdfs'];
  expect(wantsFile.map((body) => asksForAttachment([{ messageType: 'text', body }]))).toEqual([
    true,
    true,
    true,
    false,
  ]);
});

test('an answer is read as models write it, and never repaired', () => {
  const answer = {
    action: 'Reply ',
    summary: '询价',
    sources: null,
    imageProductId: 'A1',
    selectedProductId: '',
  };
  const [product] = [{ id: '6f1c1d0e-0000-4000-8000-000000000000', model: 'A1' }];
  const read = (raw: unknown, known = [product]) => parseReceptionDecision(raw, known as never);
  expect(read({ result: answer })).toMatchObject({
    action: 'reply',
    sources: [],
    reply: '',
    needsHuman: false,
    imageProductId: product?.id,
    selectedProductId: null,
  });
  const flaws = [{ sources: Array(21).fill('a') }, { commercial: [{ ruleId: product?.id, price: 1 }] }];
  for (const flaw of flaws) expect(() => read({ ...answer, ...flaw })).toThrow();
  expect(() => read(answer, [product, product])).toThrow();
  expect(() => read([answer])).toThrow();
});

test.each([
  ['My password: lamp', ''],
  ['Bearer abc def', ''],
  [`-----BEGIN RSA ${'PRIVATE'} KEY-----`, ''],
  ['ＡＰＩ＿ＫＥＹ＝x', ''],
  ['Red lamp\n成本 5\nBlue lamp', 'Red lamp\nBlue lamp'],
  [5, ''],
])('a model reads of %j only %j', (value, expected) => {
  expect(receptionSafeText(value)).toBe(expected);
});

const day = '2027-02-01';
const rule: BusinessAuthorization = {
  id: 'rule',
  kind: 'price',
  productId: 'id of A1',
  accountId: null,
  conversationId: null,
  quantityMin: 100,
  quantityMax: 1000,
  unit: 'piece',
  currency: 'USD',
  unitPrice: 2.35,
  discountPercent: null,
  leadDays: 30,
  stockQuantity: 500,
  certification: 'CE',
  incoterm: 'FOB',
  quoteNumber: '',
  source: 'Price list 7',
  approvedBy: 'Wang',
  approvedAt: '2026-01-01T00:00:00Z',
  validFrom: '2027-01-01',
  validUntil: '2027-03-31',
};
const line = { model: 'A1', unit: 'piece' as const, quantity: 500, unitPrice: 2.35, incoterm: 'FOB' };
const quote = { number: 'Q-1', status: 'sent', currency: 'USD', validUntil: day, lines: [line] };
const terms = '; FOB; 2027-01-01–2027-03-31';

test.each<[string, Partial<BusinessAuthorization>, number | undefined, Partial<AuthorizationContext>]>([
  [`Authorized unit price: USD 2.35/piece. A1; Applies only to: 500 piece${terms}.`, {}, 500, {}],
  [`Authorized unit price: USD 2.35/piece. A1; Applies only to: 100–1000 piece${terms}.`, {}, undefined, {}],
  [
    `Authorized unit price: USD 2.35/piece. A1; Applies only to: 500 piece${terms}; Q-1.`,
    { quoteNumber: 'Q-1' },
    500,
    {},
  ],
  ['关联报价的产品、币种、数量、单位或条款已变化', { quoteNumber: 'Q-1', unitPrice: 2.4 }, 500, {}],
  [
    'Authorized lead time: 30 days. A1; Applies only to: 500 piece; ; 2027-01-01–2027-03-31.',
    { kind: 'leadTime', incoterm: null },
    500,
    {},
  ],
  ['客户数量超过已授权库存', { kind: 'stock' }, 501, {}],
  ['客户数量超出业务授权范围', {}, 1001, {}],
  ['授权单位或数量与客户最新需求不符', {}, 300, { requiredQuantity: { value: 300, unit: 'kg' } }],
  ['授权单位或数量与客户最新需求不符', {}, 300, { requiredQuantity: { value: 400, unit: 'piece' } }],
  ...[
    { validUntil: '2027-01-31' },
    { validUntil: '2027-02-30' },
    { approvedAt: '2999-01-01T00:00:00Z' },
    { accountId: 'another' },
    { incoterm: null },
    { productId: 'id of B2' },
  ].map((flaw): [string, object, number, object] => [
    '商业授权不存在、已过期或不适用于当前账号与客户',
    flaw,
    500,
    {},
  ]),
])('%s', (expected, given, quantity, changes) => {
  const context = {
    accountId: 'account',
    conversationId: 'chat',
    day,
    quotes: [quote],
    selectedProductId: 'id of A1',
    now: Date.parse(day),
    products: products as never,
    requiredQuantity: undefined,
    ...changes,
  };
  const selection = { ruleId: 'rule', ...(quantity && { quantity }) };
  const result = authorizeReceptionReply([selection], [{ ...rule, ...given }], context, 'th');
  expect('text' in result ? result.text : result.reason).toBe(expected);
});
