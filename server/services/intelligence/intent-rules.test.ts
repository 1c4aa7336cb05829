import { expect, test } from 'vitest';
import type { AnalysedMessage } from '../../db/intelligence/analysed-messages.ts';
import { analyzeMessages, conclusionsOf } from './intent-rules.ts';
import { applyTraitFeedback } from './trait-feedback.ts';

const NOON = Date.UTC(2026, 0, 1, 12);

const message = (body: string, given: Partial<AnalysedMessage> = {}): AnalysedMessage => ({
  id: body,
  body,
  direction: 'inbound',
  occurredAt: '',
  revokedAt: null,
  imported: false,
  ...given,
});

const intentsOf = (body: string) =>
  analyzeMessages([message(body)], undefined, NOON).traits.map(({ key }) => key);

test.each([
  ['What is the PRICE for 500 pcs?', ['quote', 'quantity']],
  ['我们要3000件红色的', ['quantity']],
  ['The A500 pcs, the shipment, prices, 20 pcsx', []],
  ['要FOB价, leadtime 多久', ['delivery', 'payment']],
  ['Where are the catalogues? A catalogue, please', ['sample']],
  ['It came late', ['complaint']],
])('"%s" tells of %j', (body, intents) => {
  expect(intentsOf(body)).toEqual(intents);
});

test('what is wanted decides how soon, and one verdict changes all that followed from a trait', () => {
  const chat = [message('Your price?'), message('Hello', { direction: 'outbound' }), message('It was late')];
  const found = analyzeMessages(chat, 'en', NOON);
  const summary = '客户最近消息：“It was late”。已识别：价格敏感、存在风险信号。结论基于 2 条客户消息。';
  expect(conclusionsOf(chat, found.traits)).toMatchObject({
    summary,
    buyingIntent: 'high',
    riskLevel: 'high',
  });
  expect(found.traits.map(({ confidence }) => confidence)).toEqual([0.84, 0.93, 0.9]);
  expect(found.followups.map(({ dueAt }) => dueAt)).toEqual(Array(2).fill('2026-01-01T16:00:00.000Z'));

  const { traits, followups } = applyTraitFeedback(found, [
    { traitKey: 'complaint', verdict: 'rejected', correctionText: null },
    { traitKey: 'language', verdict: 'confirmed', correctionText: 'de' },
  ]);
  expect(followups.map(({ title }) => title)).toEqual(['准备并发送报价']);
  expect(traits).toMatchObject([{ key: 'quote' }, { key: 'language', value: 'de', confidence: 0.98 }]);
  expect(conclusionsOf(chat, traits)).toMatchObject({
    riskLevel: 'low',
    keyPoints: ['客户在对话中询问价格或报价'],
  });
});

test('without a word of the customer there is only a question to ask', () => {
  const chat = [message('Hello', { direction: 'outbound' })];
  const { traits, followups } = analyzeMessages(chat, 'en', NOON);
  expect(conclusionsOf(chat, traits)).toMatchObject({
    summary: '当前没有客户入站消息，暂时无法形成客户判断。',
    buyingIntent: 'low',
  });
  expect(followups).toMatchObject([{ title: '澄清客户采购需求', evidenceMessageIds: [] }]);
});
