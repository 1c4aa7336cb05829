import { expect, test } from 'vitest';
import { emptyProduct, type Product } from '../../../shared/products/product.ts';
import type { FoundProduct, ImportField, ProductDraft } from '../../../shared/products/product-import.ts';
import { draftTexts } from './draft-form.ts';
import { changesTo, modelKey, otherTerms } from './draft-update.ts';

test.each([
  ['PUMP 200', 'pump-200', true],
  ['ＰＵＭＰ２００', 'Pump–200 ', true],
  ['M8-20', 'M8 20', true],
  ['M8-20', 'M820', false],
  ['V1.5', 'V15', false],
  ['A-1', 'A-1B', false],
])('"%s" and "%s" are one model: %s', (one, other, isSame) => {
  expect(modelKey(one) === modelKey(other)).toBe(isSame);
});

const product: Product = {
  ...emptyProduct,
  id: 'p',
  model: 'A-1',
  name: '水泵',
  unit: '台',
  costCurrency: 'USD',
  exwPrice: 12,
  leadTime: '30 天',
  packagingCost: 2,
  images: ['https://a.example/1.jpg'],
  createdAt: '',
  updatedAt: '',
};

function updateBy(found: Partial<FoundProduct>, typed: object = {}) {
  const data = { ...emptyProduct, ...found };
  const draft = { data, said: Object.keys(found) as ImportField[] } as ProductDraft;
  const texts = { ...draftTexts(draft, product), ...typed };
  const { changes, problems } = changesTo(product, draft, texts);
  return { changes, problems: [...problems.keys()], isRefused: otherTerms(product, texts) !== '' };
}

test.each([
  ['a cost without a currency is in that of the product', { exwPrice: 13 }, {}, { exwPrice: 13 }],
  [
    '0 is said, and an emptied field is not',
    { packagingCost: 0, leadTime: '9' },
    { leadTime: '' },
    { packagingCost: 0 },
  ],
  ['what was typed is said', { exwPrice: 12 }, { moq: '50' }, { moq: '50' }],
  [
    'pictures are added, and none goes',
    { images: ['https://a.example/2.jpg'] },
    {},
    { images: ['https://a.example/1.jpg', 'https://a.example/2.jpg'] },
  ],
])('%s', (_, found, typed, changes) => {
  expect(updateBy({ model: 'a 1', ...found }, typed)).toEqual({ changes, problems: [], isRefused: false });
});

test('a cost in another currency or for another unit is none for the product, and words are no cost', () => {
  const refused = (found: Partial<FoundProduct>) => updateBy({ exwPrice: 90, ...found }).isRefused;
  expect(
    [{ costCurrency: 'CNY' }, { unit: '套' }, { unit: 'PCS', costCurrency: 'USD' }].map(refused),
  ).toEqual([true, true, false]);
  expect(updateBy({ exwPrice: 'about 5' })).toMatchObject({ changes: undefined, problems: ['exwPrice'] });
});
