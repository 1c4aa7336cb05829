import { expect, test } from 'vitest';
import { emptyProduct, type ProductInput } from '../products/product.ts';
import { missingDimensions, missingHs, productMatchesHealth } from './product-gaps.ts';

const complete = { hsCode: '9617009000', cartonQty: 24, cartonWeight: 13.6, cbm: 0.108, exwPrice: 0 };

test.each<[string, Partial<ProductInput>, string[], string[]]>([
  ['nothing, also at a cost of 0', {}, [], []],
  ['a blank code', { hsCode: '  ' }, ['HS 编码'], ['hs']],
  ['a rebate that was never found', { rebate_source: 'missing' }, ['退税率'], ['hs']],
  ['pieces in a carton', { cartonQty: 0 }, ['单件重量', '单件体积'], ['dimensions']],
  ['a volume', { cbm: 0 }, ['单件体积'], ['dimensions']],
  ['a cost', { exwPrice: null }, [], ['cost']],
])('a product that lacks %s', (_, change, labels, filters) => {
  const product = { ...emptyProduct, ...complete, ...change };
  expect([...missingHs(product), ...missingDimensions(product)]).toEqual(labels);
  expect(['hs', 'dimensions', 'cost'].filter((filter) => productMatchesHealth(product, filter))).toEqual(
    filters,
  );
  expect(productMatchesHealth(product, 'expired-quotes')).toBe(true);
});
