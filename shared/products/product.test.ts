import { expect, test } from 'vitest';
import { emptyProduct, type ProductInput, productInputSchema } from './product.ts';

const product = { ...emptyProduct, model: 'A-1', name: '水泵' };
const problems = (change: Partial<ProductInput>) =>
  productInputSchema
    .safeParse({ ...product, ...change })
    .error?.issues.map(({ path, message }) => [path[0], message]) ?? [];
const tier = (minQty: number, maxQty: number | null) => ({ minQty, maxQty, basePrice: 1 });
const overlap = [['qtyTiers', '阶梯数量区间不能重叠，最大数量不能小于最小数量']];

test.each<[string, Partial<ProductInput>, unknown[]]>([
  ['a full product', {}, []],
  [
    'without model and name',
    emptyProduct,
    [
      ['model', '请填写型号'],
      ['name', '请填写品名'],
    ],
  ],
  ['tiers side by side', { qtyTiers: [tier(500, null), tier(1, 99), tier(100, 499)] }, []],
  ['tiers with a gap', { qtyTiers: [tier(1, 50), tier(100, null)] }, []],
  ['tiers that share a quantity', { qtyTiers: [tier(1, 100), tier(100, 200)] }, overlap],
  ['an open tier before another', { qtyTiers: [tier(1, null), tier(100, 200)] }, overlap],
  ['a tier that ends before it begins', { qtyTiers: [tier(200, 100)] }, overlap],
  [
    'a margin of 100 %',
    { profitMode: 'margin', profitRate: 100 },
    [['profitRate', '售价毛利率必须小于 100%']],
  ],
  ['a day that does not exist', { fobValidUntil: '2026-02-30' }, [['fobValidUntil', '日期无效']]],
  [
    'a picture of this installation',
    { images: [`/api/v1/workbench/product-images/${'a'.repeat(64)}.jpg`] },
    [],
  ],
])('%s', (_, change, expected) => {
  expect(problems(change)).toEqual(expected);
});

test('a picture at an odd address, and more text than the column holds, are refused', () => {
  expect(problems({ images: ['/api/v1/workbench/product-images/../secret.jpg'] })).toHaveLength(1);
  expect(
    problems({
      specs: Object.fromEntries(Array.from({ length: 40 }, (_, i) => [`规格${i}`, '长'.repeat(600)])),
    }),
  ).toEqual([[undefined, '产品资料过长，请缩短后再保存']]);
});
