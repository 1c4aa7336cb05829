import { expect, test } from 'vitest';
import {
  businessPricingSchema,
  defaultWorkbenchSettings,
  httpUrlSchema,
  identitySchema,
  pricingSettingsSchema,
  settingsInputSchema,
  validateModelForm,
} from './workbench-settings.ts';

const origin = (name: string, isDefault: boolean) => ({ name, address: '宁波市北仑区', isDefault });

test('a section stored before a field existed reads with its default', () => {
  const { website: _, ...older } = defaultWorkbenchSettings.identity;
  expect(identitySchema.parse(older)).toEqual(defaultWorkbenchSettings.identity);
  expect(businessPricingSchema.parse({ marginTiers: { floor: 5 } })).toEqual({
    taxMode: 'trade',
    origins: [],
    marginTiers: { floor: 5, target: 10, list: 18, allowCustom: true },
  });
});

test.each([
  [{ origins: [origin('仓库', true), origin('工厂', false)] }, null],
  [{ origins: [origin('仓库', true), origin('工厂', true)] }, '只能有一个默认发货地'],
  [{ marginTiers: { floor: 10, target: 10, list: 10 } }, null],
  [{ marginTiers: { floor: 12, target: 10, list: 18 } }, '利润档位须满足：底线 ≤ 目标 ≤ 挂牌'],
  [{ marginTiers: { floor: 4, target: 20, list: 18 } }, '利润档位须满足：底线 ≤ 目标 ≤ 挂牌'],
])('business pricing %j: %s', (input, refusal) => {
  expect(businessPricingSchema.safeParse(input).error?.issues[0]?.message ?? null).toBe(refusal);
});

test('a margin of 100 % has no price, a markup of 100 % has', () => {
  expect(pricingSettingsSchema.safeParse({ profitMode: 'markup', profitRate: 100 }).success).toBe(true);
  expect(
    pricingSettingsSchema.safeParse({ profitMode: 'margin', profitRate: 100 }).error?.issues,
  ).toMatchObject([{ path: ['profitRate'], message: '售价毛利率必须小于 100%' }]);
});

test.each([
  [' https://example.com/a?b=c#d ', true],
  ['http://localhost:8080', true],
  ['https://user:secret@example.com', false],
  ['ftp://example.com', false],
  ['example.com', false],
  ['', false],
  [`https://example.com/${'a'.repeat(2000)}`, false],
])('whether a text is a web address (%#)', (address, accepted) => {
  expect(httpUrlSchema.safeParse(address).success).toBe(accepted);
});

test('a whole document has to fit its column', () => {
  const { identity, privacy } = defaultWorkbenchSettings;
  const input = { model: { baseUrl: '', model: '', temperature: 0.3 }, identity, privacy };
  expect(settingsInputSchema.parse(input)).toEqual(input);
  const long = { ...input, privacy: { ...privacy, prohibited: Array(50).fill('禁'.repeat(500)) } };
  expect(settingsInputSchema.safeParse(long).error?.issues[0]?.message).toBe('设置内容过长，请缩短后再保存');
});

test.each([
  [{}, true, null],
  [{ apiKey: 'k' }, false, null],
  [{ apiKey: ' ' }, false, '请填写 API Key。'],
  [{ clearApiKey: true }, true, '请填写 API Key。'],
  [{ model: ' ' }, true, '请填写模型地址和模型名。'],
  [{ temperature: 3 }, true, '请检查模型地址、模型名和温度（0–2）。'],
])('a model form with %j, a key being stored: %s', (changes, hasSavedKey, problem) => {
  const model = { baseUrl: 'https://models.example/v1', model: 'm', temperature: 0.3, ...changes };
  expect(validateModelForm(model, hasSavedKey)).toBe(problem);
});
