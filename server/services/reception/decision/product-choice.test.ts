import { expect, test } from 'vitest';
import { emptyProduct, type Product } from '../../../../shared/products/product.ts';
import { relevantProducts } from './product-choice.ts';

const product = (model: string, name: string, category = '家居'): Product =>
  ({ ...emptyProduct, id: model, model, name, category, status: 'active' }) as Product;

const products = [
  ...Array.from({ length: 500 }, (_, index) =>
    product(`HX-${1000 + index}`, index % 2 ? `不锈钢保温杯 ${index}` : `Steel bottle ${index}`),
  ),
  product('ZK-7', 'Electric Kettle 1.7 L'),
  product('ZW-3', '电热水壶'),
  product('ZB-1', 'Battery charger'),
  product('ZP-2', 'Steel pan'),
];

test.each([
  ['Do you have electric kettles?', ['ZK-7']],
  ['batteries?', ['ZB-1']],
  ['Necesito un hervidor 我需要一个电水壶', ['ZW-3']],
  // What few have says more than what many have, and a model more than any word.
  ['A steel pan, please', ['ZP-2', 'HX-1000']],
  ['Is the hx-1400 a kettle?', ['HX-1400', 'ZK-7', 'HX-1000']],
  ['Hello, best price for 500 pcs?', ['HX-1000', 'HX-1001']],
])('%s: %j', (said, first) => {
  const chosen = relevantProducts(products, { text: said, words: said }).map(({ model }) => model);
  expect(chosen).toHaveLength(20);
  expect(chosen.slice(0, first.length)).toEqual(first);
});

test('where all have room, those that are named come first, and then goes their model', () => {
  const said = 'Do you have electric kettles, or the ZP-2?';
  const few = relevantProducts(products.slice(-4), { text: said, words: said });
  expect(few.map(({ model }) => model)).toEqual(['ZP-2', 'ZB-1', 'ZK-7', 'ZW-3']);
});
