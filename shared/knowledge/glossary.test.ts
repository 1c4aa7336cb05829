import { expect, test } from 'vitest';
import { findGlossaryTerms, searchGlossary } from './glossary.ts';

test.each([
  ['fob shanghai', ['FOB']],
  ['FOBS, T/T30%', []],
  ['T/T 30%，样品费用', ['T/T', '样品费']],
  ['HS  \n code and fcl or LCL/FCL', ['HS Code', 'LCL/FCL']],
])('%s mentions %j', (text, terms) => {
  expect(findGlossaryTerms(text).map(({ term }) => term)).toEqual(terms);
});

test('a search looks at every spelling, and without words it shows all', () => {
  expect([' fob ', '船上', 'lcl', ' '].map((query) => searchGlossary(query).length)).toEqual([1, 1, 1, 20]);
});
