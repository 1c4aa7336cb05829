import { expect, test } from 'vitest';
import type { DraftResult } from '../../../shared/ai-drafts/draft.ts';
import { normalizedDraftLanguage } from '../../../shared/ai-drafts/draft-language.ts';
import { cleanDraftAnswer } from './cleaning.ts';
import { finishDraftPair } from './quality-gate.ts';
import { localCopy, naturalDraftGreeting } from './recovery-copy.ts';
import { type DraftEvidence, reviewDraftPair } from './review.ts';

const english = { language: 'en', bilingual: false };
const both = { language: 'en', bilingual: true };

test.each([
  ['EN: Which size?\nZH: 哪个尺寸？', both, 'EN: Which size?\nZH: 哪个尺寸？'],
  ['EN: Which size?\nZH: 哪个尺寸？', english, 'Which size?'],
  [
    'Please confirm the sample\nES: ¿Qué tamaño?\nZH: 您好',
    { ...both, language: 'es' },
    'ES: ¿Qué tamaño?\nZH: 您好',
  ],
  ['您好。\nEN: Hello', { ...both, language: 'zh-CN' }, '您好。'],
  ['仕様確認', { ...english, language: 'ja' }, '仕様確認'],
  ['Note: only blue', english, 'Note: only blue'],
  ['Constructor: only blue', english, 'Constructor: only blue'],
  ['您好，请确认', english, ''],
])('"%s" is laid out for %j', (text, preference, laidOut) => {
  expect(normalizedDraftLanguage(text, preference)).toBe(laidOut);
});

test.each([
  ['客户，thanks for your order', 'es', 'Hola, thanks for your order'],
  ['客户您好，请确认', 'zh-CN', '您好，请确认'],
  ['Customers like it\nCustomer, hello', 'en', 'Customers like it\nCustomer, hello'],
  ['ZH: 好\nEN: customer: hello', 'fr', 'ZH: 好\nEN: Hello, hello'],
  ['ES: 客户，¿qué color?\nZH: 客户，什么颜色？', 'es', 'ES: Hola, ¿qué color?\nZH: 您好，什么颜色？'],
  ['Hi 客户,\nThank you, 客户.', 'en', 'Hi,\nThank you.'],
  ['Dear 客户, which size?', 'en', 'Hello, which size?'],
  ['Customer service will write to you', 'en', 'Customer service will write to you'],
])('"%s" greets in %s', (text, language, greeted) => {
  expect(naturalDraftGreeting(text, language)).toBe(greeted);
});

const result = (steady: string, push: string): DraftResult => ({
  stage: '询盘',
  stageReason: '询价',
  concern: '价格',
  missing: ['数量', '颜色'],
  refs: [],
  drafts: [
    { tone: 'steady', text: steady, note: '确认' },
    { tone: 'push', text: push, note: '推进' },
  ],
});

const evidence: DraftEvidence = {
  products: [
    {
      model: 'A100',
      specifications: '',
      specs: {},
      leadTime: '15 days',
      certifications: 'CE',
      tierPrices: [{ quantity: '1-99', unitPrice: 'USD 9.99' }],
    },
  ],
  quotes: [{ number: 'Q-1', status: 'sent', validUntil: '', currency: 'USD', lines: [] }],
  today: '2024-05-01',
};
const nothing: DraftEvidence = { ...evidence, products: [], quotes: [] };
const sample = 'Would you like to see a sample of our newest lamp first?';
const { confirm, steady, push } = localCopy('en');

test.each<[name: string, given: [string, string], known: DraftEvidence, texts: [string, string]]>([
  [
    'a price without a source is left out',
    ['Which colour do you need? The price is USD 9.99 per piece.', sample],
    nothing,
    [`Which colour do you need?\n${confirm}`, sample],
  ],
  [
    'a price of the product stays',
    ['Which colour do you need? The price is USD 9.99 per piece.', sample],
    evidence,
    ['Which colour do you need?\nThe price is USD 9.99 per piece.', sample],
  ],
  [
    'a number that is no price stays',
    ['We can send 3 photos of A100 with any colour.', sample],
    evidence,
    ['We can send 3 photos of A100 with any colour.', sample],
  ],
  [
    'thanks alone say nothing, and a promise to write is no step',
    ['Thank you for your message!', 'We will get back to you soon with more details for you.'],
    evidence,
    [`A100 · Q-1: ${steady}`, `A100 · Q-1: ${push}`],
  ],
  [
    'a customer is told no name that only Chinese readers can read',
    ['Thank you for your message!', sample],
    { ...nothing, products: evidence.products.map((product) => ({ ...product, model: '台灯' })) },
    [steady, sample],
  ],
  [
    'a list is no chat message',
    [`Our terms for this lamp are these\n1. Price`, sample],
    nothing,
    [steady, sample],
  ],
])('%s', (_, given, known, texts) => {
  const finished = finishDraftPair(reviewDraftPair(result(...given), english, known), english, known);
  expect(finished.drafts.map(({ text }) => text)).toEqual(texts);
});

test.each([
  'The price is USD 9.99-8.50 per piece.',
  'Each lamp costs 8.50 dollars.',
  'We can do 8.5 per piece.',
  'Delivery takes 7 working days.',
  'سعرها ٨٫٥ دولار للقطعة.',
])('"%s" has no source', (claim) => {
  const cleaned = cleanDraftAnswer(result(`Which colour do you need?\n${claim}`, sample), {
    language: 'en',
    redact: String,
    references: [],
  });
  const { drafts } = reviewDraftPair(cleaned, english, evidence).result;
  expect(drafts[0].text).toBe(`Which colour do you need?\n${confirm}`);
});

test('the Chinese counterpart of a Japanese draft stays apart when its first sentence has no source', () => {
  const japanese = { language: 'ja', bilingual: true };
  const text = 'JA: 価格は5ドルです。何色のランプが必要でしょうか。\nZH: 价格是5美元。\n您需要什么颜色的灯？';
  const { drafts } = finishDraftPair(
    reviewDraftPair(result(text, sample), japanese, nothing),
    japanese,
    nothing,
  );
  const [own, chinese] = [localCopy('ja').confirm, localCopy('zh').confirm];
  expect(drafts[0].text).toBe(
    `JA: 何色のランプが必要でしょうか。\n${own}\nZH: 您需要什么颜色的灯？\n${chinese}`,
  );
});

test('two drafts that say the same are told apart by a step from the product data', () => {
  const { drafts } = finishDraftPair(reviewDraftPair(result(sample, sample), both, evidence), both, evidence);
  expect(drafts[0].text).toBe(`EN: A100 · Q-1: ${steady}\nZH: A100 · Q-1: ${localCopy('zh').steady}`);
  const alike = finishDraftPair(
    reviewDraftPair(result(sample, sample), english, evidence),
    english,
    evidence,
  );
  expect(alike.drafts[1].text.startsWith(`${sample}\n`)).toBe(true);
  expect(alike.drafts[1].text).toContain('A100');

  // "15天" in an English sentence would take it out of the reply.
  const chinese = { leadTime: '15天', tierPrices: [{ quantity: '1-99件', unitPrice: 'USD 9.99' }] };
  const known = { ...nothing, products: evidence.products.map((product) => ({ ...product, ...chinese })) };
  const { drafts: told } = finishDraftPair(
    reviewDraftPair(result(sample, sample), english, known),
    english,
    known,
  );
  expect(told[1].text).toBe(
    `${sample}\nShall we next check the CE certification documents for A100 for your review?`,
  );
});

test('symbols go whole, and joiners that a script needs stay', () => {
  const text = 'نمی‌خواهم 👩🏽‍💻🇩🇪 sample';
  const cleaned = cleanDraftAnswer(result(text, sample), {
    language: 'en',
    redact: String,
    references: [],
  });
  expect(cleaned.drafts[0].text).toBe('نمی‌خواهم  sample');
});
