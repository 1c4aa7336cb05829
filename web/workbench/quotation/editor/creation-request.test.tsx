import { expect, test } from 'vitest';
import { landedQuoteRequestSchema } from '../../../../shared/pricing/quote-request.ts';
import { unequalShares } from './creation-request.ts';

const ocean = { originPort: 'Ningbo', destinationPort: 'Hamburg' };
test.each([
  [
    'all is the same',
    [
      { ocean, freight: { totalCbm: 3 } },
      { ocean, freight: { totalCbm: 3 } },
    ],
    [],
  ],
  ['one volume was corrected', [{ freight: { totalCbm: 10 } }, { freight: { totalCbm: 3 } }], ['本票体积']],
  ['one goes in a shared container', [{ ocean: { ...ocean, containerType: 'LCL' } }, { ocean }], ['海运费']],
  ['one has its own freight', [{ ocean: { ...ocean, manualAmount: 1200 } }, { ocean }], ['海运费']],
  [
    'costs are in two currencies',
    [
      { customsPerOrder: 300, costCurrency: 'CNY' },
      { customsPerOrder: 42, costCurrency: 'USD' },
    ],
    [],
  ],
  [
    'a nought is missing',
    [
      { inlandPerOrder: 3000, costCurrency: 'CNY' },
      { inlandPerOrder: 300, costCurrency: 'CNY' },
    ],
    ['内陆运费'],
  ],
  ['a truck was typed once', [{ inlandPerOrder: 3000 }, {}], ['内陆运费']],
  ['a fee was typed once', [{ customsPerOrder: 300 }, {}], ['报关费']],
  [
    'what was typed for the port costs nothing at the factory',
    [
      { incoterm: 'EXW', customsPerOrder: 300, freight: { totalCbm: 10 } },
      { incoterm: 'EXW', freight: { totalCbm: 3 } },
    ],
    [],
  ],
])('lines that travel together count the same for it: %s', (_, lines, expected) => {
  const chosen = lines.map((_, index) => ({ productId: `${index}`, qty: 100 + index }));
  const prices = [...lines, { freight: { totalCbm: 99 } }].map((line, index) => {
    const calculation = landedQuoteRequestSchema.parse({ qty: 100 + index, incoterm: 'CIF', ...line });
    const confirmed = {
      priceConfirmed: true,
      suggestedPrice: 1,
      quotedPrice: 1,
      belowFloorConfirmed: false,
    } as const;
    return [`${index}`, { calculation, confirmation: confirmed, belowFloor: false }] as const;
  });
  // The last product was taken out again.
  expect(unequalShares(chosen, new Map(prices))).toEqual(expected);
});
