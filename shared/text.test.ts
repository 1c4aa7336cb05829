import { expect, test } from 'vitest';
import { cutText, decodedText, modelOccurrence, wholeWord } from './text.ts';

test('a text is cut between characters', () => {
  expect(cutText('报价单', 3)).toBe('报价单');
  expect(cutText('报价😀单', 3)).toBe('报价😀');
});

test('a file is read in the encoding that its program wrote', () => {
  const texts = ['efbbbfe69cafe8afad', 'caf5d3ef', 'ff'].map((hex) => decodedText(Buffer.from(hex, 'hex')));
  expect(texts).toEqual(['术语', '术语', undefined]);
});

test.each([
  // text, word, wholeWord, modelOccurrence
  ['Un échantillon gratuit', 'ÉCHANTILLON', true, true],
  ['the sampleé', 'sample', false, false],
  ['要FOB价', 'fob', false, true],
  ['fob_price', 'fob', false, true],
  ['A100-B in stock', 'A100', true, false],
  ['A1005 in stock', 'A100', false, false],
  ['terms are c.i.f', 'c.i.f', true, true],
  ['terms are chief', 'c.i.f', false, false],
  ['prices, then price', 'price', true, true],
])('%s: does %s stand alone', (text, word, ...expected) => {
  expect([wholeWord, modelOccurrence].map((found) => found(text, word))).toEqual(expected);
});
