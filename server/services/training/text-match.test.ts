import { expect, test } from 'vitest';
import {
  containsPhrase,
  coverage,
  expandTokens,
  isDomainTerm,
  isStopTerm,
  scoreText,
  tokenize,
} from './text-match.ts';
import { stopTerms, tradeTermExpansions } from './trade-terms.ts';

test.each([
  [undefined, ''],
  ['?! …', ''],
  ['起订量是多少', '起订 订量 量是 是多 多少'],
  ['价', '价'],
  ['AB200价格', 'ab b2 20 00 0价 价格'],
  ["What's your MOQ? MOQ!", 'what your moq'],
  ['is 20 or 200', '200'],
])('%s is cut into tokens', (text, tokens) => {
  expect(tokenize(text).join(' ')).toBe(tokens);
});

test.each([
  ['MOQ?', 'minimum order 起订 订量 最小 小起'],
  ['ＭＯＱ', 'moq minimum order 起订 订量 最小 小起'],
  ['service since', ''],
  ['有CE吗', 'certificate certification 认证 证书'],
  ['Could you send a quotation for the AB200?', 'price quote 报价 价格 价单'],
  ['Was kostet das?', 'price quotation quote 报价 价格'],
])('%s also asks for its subject in other words', (text, expanded) => {
  expect(expandTokens(tokenize(text), text).expanded.join(' ')).toBe(expanded);
});

test('an English question meets a Chinese answer', () => {
  const { original, expanded } = expandTokens(tokenize('MOQ?'), 'MOQ?');
  expect(scoreText([...original, ...expanded], '起订量')).toEqual({ matched: 2, similarity: 1 });
  expect([coverage(1, 0, 3), coverage(5, 2, 9), coverage(1, 2, 4)]).toEqual([0, 1, 0.5]);
});

test.each([
  ['free  \n shipping today', 'Free Shipping ', true],
  ['freeshipping', 'e shi', false],
  ['any text', '  ', false],
])('"%s" contains "%s": %s', (text, phrase, contained) => {
  expect(containsPhrase(text, phrase)).toBe(contained);
});

test('the word lists are whole', () => {
  const domain = new Set(tradeTermExpansions.flatMap(([, terms]) => terms.flatMap(tokenize)));
  expect([tradeTermExpansions.length, stopTerms.size, domain.size]).toEqual([22, 109, 88]);
  expect([isStopTerm('多少'), isStopTerm('价格'), isDomainTerm('价格')]).toEqual([true, false, true]);
});
