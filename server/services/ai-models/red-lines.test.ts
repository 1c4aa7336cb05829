import { expect, test } from 'vitest';
import { redLinesOf } from './red-lines.ts';

const products = [
  { model: 'A100', name: 'Kettle', prohibited: ['waterproof', '不谈成本'] },
  { model: 'B200', name: 'Lamp', prohibited: [] },
];
const linesOf = (prohibited: string[], said = '') =>
  redLinesOf({ prohibited, excludePriceScreenshots: true, excludeContactDetails: true }, products, { said });

test.each([
  ['free', 'Samples are FREE.', true],
  ['free', 'We freeze nothing, carefree', false],
  ['best  price', 'Our best\nprice', true],
  ['5 years', '15 years', false],
  ['最低价', '我们的A100最低价了', true],
  ['保证', 'We 保证it', true],
])('"%s" in "%s": %s', (phrase, reply, isSaid) => {
  expect(linesOf([phrase]).crossedBy(reply)).toBe(isSaid ? phrase : undefined);
});

test.each([
  ['', 'The A100 is waterproof.', true],
  ['Are the kettles waterproof?', 'Yes, it is waterproof.', true],
  ['Is the A100 waterproof?', 'The B200 is waterproof.', false],
  ['Is the lamp waterproof?', 'Yes, it is waterproof.', false],
])('after "%s" the line of one product holds for "%s": %s', (said, reply, isCrossed) => {
  expect(linesOf([], said).crossedBy(reply)).toBe(isCrossed ? 'waterproof' : undefined);
});

test('a model is told what it must not say, but no cost', () => {
  const lines = linesOf(['不报底价', '底价 4.44 美元', '24 hours'], 'A100?');
  expect(lines.prohibited).toEqual(['不报底价', '24 hours', 'A100：waterproof', 'A100：不谈成本']);
});
