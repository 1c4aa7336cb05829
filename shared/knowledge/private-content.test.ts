import { expect, test } from 'vitest';
import { containsPrivateKnowledge, privateKnowledgePath } from './private-content.ts';

test.each([
  '内部成本请勿外传',
  'Our margin is confidential',
  '代理佣金 5%',
  '佣金率：５％',
  'commission of USD 30',
  '利润约为 12 左右',
  'commission rate is: 8',
  '返点三个点',
  '毛利百分之十五',
  'a profit of twenty five percent',
  'fifteen per cent commission',
  'Profit: € 1,200.50',
  '收到客户 100% 货款后付佣金 3%',
])('refused: %s', (text) => {
  expect(containsPrivateKnowledge(text)).toBe(true);
});

test.each([
  '佣金是付给中间商的报酬',
  'Incoterms 2020: 佣金不在其中',
  'The price is USD 12 with a 30% deposit',
  'Marginal notes, 5%',
  '收到客户 100% 货款后再付佣金',
  "Commission is paid after receipt of 100% of the customer's payment",
])('accepted: %s', (text) => {
  expect(containsPrivateKnowledge(text)).toBe(false);
});

test.each<[string | null, unknown]>([
  ['条目.data.detail', { data: { short: '代理', detail: '佣金 5%' } }],
  ['条目.tags[2]', { tags: ['a', 'b', '成本价'] }],
  ['条目.data.source.ProfitRate', { data: { source: { ProfitRate: null } } }],
  ['条目.a', { a: '采购成本', cost: 1 }],
  ['条目', { data: { short: '佣金', detail: '按 5% 计算' } }],
  [null, { content: '价格不含佣金', validFrom: '2027-01-01', id: '3f2c1d0e-0000-4000-8000-000000000000' }],
  [null, { data: { short: '佣金', detail: '按合同计算' }, active: true, amount: 5, base: null }],
])('names where it was found: %s', (path, value) => {
  expect(privateKnowledgePath(value)).toBe(path);
});

test('deeply nested and very long input is judged without delay', () => {
  let nested: unknown = '成本价';
  for (let depth = 0; depth < 50_000; depth += 1) nested = [nested];
  expect(containsPrivateKnowledge(nested)).toBe(true);
  for (const run of ['1', ' ', 'one ', '收到 ', 'profit ']) {
    const before = process.threadCpuUsage();
    expect(containsPrivateKnowledge(`佣金 ${run.repeat(100_000)}`)).toBe(run === '1');
    expect(process.threadCpuUsage(before).user).toBeLessThan(1_000_000);
  }
});
