import { expect, test } from 'vitest';
import { captureConclusion, knowledgeSimilarity } from './knowledge-capture.ts';

const plain = 'We pack each pump in a wooden case for you.';
const facts = 'The lead time is 30 days after the deposit.';

test.each([
  [
    'a fact wins over an earlier sentence',
    `Hello Anna! ${plain} ${facts} The balance is due before shipment.`,
    facts,
  ],
  ['without facts the first statement counts', `Could we talk about it tomorrow morning?\r\n${plain}`, plain],
  ['the language label is no part of it', `EN: ${facts}`, facts],
  ['19 characters are too few', 'Price is 12 USD ok.', null],
  [
    'questions and greetings say nothing',
    'Thanks a lot for your message, Anna. 请问您需要什么数量和包装方式呢？',
    null,
  ],
  ['internal figures stay out', 'Our agents get a commission of 5% on the order.', null],
])('%s', (_name, text, conclusion) => {
  expect(captureConclusion(text)).toBe(conclusion);
});

test('a long conclusion is cut to 300 characters', () => {
  const conclusion = captureConclusion(`交期${'😀'.repeat(400)}`);
  expect([Array.from(conclusion ?? '').length, conclusion?.at(-1)]).toEqual([300, '…']);
});

test.each([
  ['The MOQ is 500 pcs.', 'the moq is ５００ PCS', 1],
  ['', '!', 0],
  ['ab', 'abc', 0],
  ['aaaa', 'aaab', 0.5],
])('"%s" and "%s" are alike by %d', (one, other, similarity) => {
  expect(knowledgeSimilarity(one, other)).toBe(similarity);
});
