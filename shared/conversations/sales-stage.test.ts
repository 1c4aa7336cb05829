import { describe, expect, test } from 'vitest';
import { inferConversationStage, isQuote, normalizeSalesStage, resolveSalesStage } from './sales-stage.ts';

test.each([
  ['样品评估', '样品评估'],
  ['quoting', '已报价'],
  ['议价', '商务确认'],
  ['待付款', '待客户确认'],
  ['售后', null],
  ['silent', null],
  ['constructor', null],
  [7, null],
])('stored stage %s is shown as %s', (value, stage) => {
  expect(normalizeSalesStage(value)).toBe(stage);
});

describe('the first source with a value decides', () => {
  test.each([
    [{ contactStageOverride: '样品评估', aiStage: '询盘' }, '样品评估', 'contact_override', '样品评估', true],
    [
      { contactStageOverride: '售后', conversationStageOverride: 'quoting' },
      null,
      'contact_override',
      '售后',
      false,
    ],
    [{ conversationStageOverride: 'silent', ruleStage: 'inquiry' }, '需求确认', 'rules', 'inquiry', false],
    [{ contactStageOverride: '', aiStage: '比价' }, '已报价', 'ai', '比价', false],
    [{ aiStage: '沉默' }, null, 'none', null, false],
  ])('%j', (rawSources, stage, source, rawValue, confirmed) => {
    expect(resolveSalesStage(rawSources)).toEqual({ stage, source, rawValue, confirmed, rawSources });
  });
});

describe('the stage that messages suggest', () => {
  const said = (direction: 'inbound' | 'outbound', body: string, given: object = {}) => ({
    id: body,
    direction,
    body,
    occurredAt: '2026-03-01T08:00:00.000Z',
    revokedAt: null,
    imported: false,
    ...given,
  });

  test.each([
    ['inbound', 'Can you give a discount on the samples?', 'negotiation'],
    ['inbound', 'here is my counter-offer', 'negotiation'],
    ['inbound', 'any discounts on SAMPLES', 'sample'],
    ['inbound', 'price 100 USD', 'inquiry'],
    ['outbound', 'Our price is USD 12.5 per unit', 'quoting'],
    ['outbound', 'price list attached', 'first_contact'],
    ['inbound', 'pricey', 'first_contact'],
  ] as const)('%s "%s": %s', (direction, body, stage) => {
    expect(inferConversationStage([said(direction, body)]).stage).toBe(stage);
  });

  test('the newest telling message wins, whatever the order given', () => {
    const newer = said('inbound', 'what is the price?', { occurredAt: '2026-03-02T08:00:00.000Z' });
    expect(inferConversationStage([newer, said('inbound', 'best price please')])).toEqual({
      stage: 'inquiry',
      stageSource: 'rules',
      stageSummary: '客户在入站消息中询问价格或报价。',
      stageEvidenceMessageIds: ['what is the price?'],
    });
  });

  test('without a signal the last customer message is the evidence; imported and revoked ones never count', () => {
    expect(inferConversationStage([said('inbound', 'hello'), said('outbound', 'hi')])).toMatchObject({
      stage: 'first_contact',
      stageSummary: '尚未从消息中识别到报价、样品或谈判信号。',
      stageEvidenceMessageIds: ['hello'],
    });
    const ignored = [
      said('inbound', 'discount', { imported: true }),
      said('inbound', 'sample', { revokedAt: '2026-03-01T08:01:00.000Z' }),
    ];
    expect(inferConversationStage(ignored)).toMatchObject({
      stage: 'first_contact',
      stageSummary: '尚无聊天记录，等待首次接触。',
      stageEvidenceMessageIds: [],
    });
  });

  test('a stage set by hand wins, but silence is no stage', () => {
    const messages = [said('inbound', 'sample')];
    expect(inferConversationStage(messages, 'quoting')).toEqual({
      stage: 'quoting',
      stageSource: 'manual',
      stageSummary: '已手动设为报价中。',
      stageEvidenceMessageIds: [],
    });
    expect(inferConversationStage(messages, 'silent').stage).toBe('sample');
  });
});

test.each([
  ['Quotation attached:\nitem A 12.5', true],
  ['eur 30', true],
  ['$ 5 each', true],
  ['单价 3 元', true],
  ['12 pieces, price later', false],
  ['AUSD 5', false],
  ['', false],
])('"%s" is a quote: %s', (text, quote) => {
  expect(isQuote(text)).toBe(quote);
});
