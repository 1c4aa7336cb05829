import { expect, test } from 'vitest';
import { emptyPricingWorkbenchState } from '../../../../shared/quotation/pricing-state.ts';
import { askedWith, type LineTerms, openedLine } from './typed-line.ts';

const terms: LineTerms = {
  qty: 100,
  currency: 'USD',
  deliveryPlace: 'domestic',
  deliveryAddress: 'Hangzhou',
  incoterm: 'FOB',
  totals: {},
  allowsCustomMargin: true,
};

test.each([
  ['came with the place', 'domestic', 'FCA', 'FOB'],
  ['was chosen', 'originPort', 'FAS', 'FAS'],
] as const)(
  'a term that %s, in a draft that goes on to the port of loading',
  (_, from, incoterm, expected) => {
    const saved = { ...emptyPricingWorkbenchState('Hangzhou'), incoterm };
    const there = { ...terms, deliveryPlace: from };
    const line = openedLine(saved, there);
    expect(askedWith(line, there).incoterm).toBe(incoterm);
    expect(askedWith(line, { ...terms, deliveryPlace: 'originPort' }).incoterm).toBe(expected);
  },
);
