import { expect, test } from 'vitest';
import { requirementActionSchema, requirementRequestText } from './customer-requirements.ts';
import { salesAmountSchema, salesCreateSchema, salesRequestText } from './customer-sales.ts';

const id = (digit: number) => `00000000-0000-0000-0000-${String(digit).padStart(12, '0')}`;
const target = { requestId: id(1), accountId: id(2), conversationId: id(3) };
const action = { ...target, expectedVersion: 0, action: 'manual', field: 'product', value: 'Valve' };
const needsMessage = '候选须选择原消息并填写字段值';
const needsCandidate = '确认或拒绝须指定候选，不接收其他值';

test.each([
  ['a typed value', {}, []],
  ['a cleared field', { value: null }, []],
  ['a typed value with a message', { messageId: id(4) }, ['手工确认不伪造消息来源，请使用消息候选']],
  ['a proposal', { action: 'propose', messageId: id(4) }, []],
  ['a proposal without message', { action: 'propose' }, [needsMessage]],
  [
    'a proposal that names a candidate',
    { action: 'propose', value: null, candidateId: id(5) },
    [needsMessage, needsCandidate],
  ],
  ['a confirmation', { action: 'confirm', value: null, candidateId: id(5) }, []],
  ['a confirmation of another value', { action: 'confirm', candidateId: id(5) }, [needsCandidate]],
  ['a rejection of nothing', { action: 'reject', value: null }, [needsCandidate]],
  ['a currency', { field: 'currency', value: ' USD ' }, []],
  ['a currency in small letters', { field: 'currency', value: 'usd' }, ['币种须为三位大写代码']],
  ['a leap day', { field: 'desiredDate', value: '2024-02-29' }, []],
  [
    'a day that does not exist',
    { field: 'desiredDate', value: '2023-02-29' },
    ['期望日期须为有效 YYYY-MM-DD'],
  ],
])('requirement: %s', (_, change, messages) => {
  const { error } = requirementActionSchema.safeParse({ ...action, ...change });
  expect(error?.issues.map(({ message }) => message) ?? []).toEqual(messages);
});

test.each([
  ...['0', '0.5', '12.30', '999999999999.99'].map((amount) => [amount, true] as const),
  ...['00', '012', '1.', '.5', '1.234', '-1', '1000000000000', '1e3'].map(
    (amount) => [amount, false] as const,
  ),
])('sales amount %s: %s', (amount, isValid) => {
  expect(salesAmountSchema.safeParse(amount).success).toBe(isValid);
});

test('a request’s stored text does not depend on the order in which the fields came', () => {
  const reversed = (value: object) => Object.fromEntries(Object.entries(value).reverse());
  expect(requirementRequestText(id(9), requirementActionSchema.parse(reversed(action)))).toBe(
    `{"customerId":"${id(9)}","requestId":"${id(1)}","accountId":"${id(2)}","conversationId":"${id(3)}",` +
      '"expectedVersion":0,"action":"manual","field":"product","value":"Valve","replaceConfirmed":false}',
  );
  const occurredAt = '2026-01-05T09:07:00+08:00';
  const sale = salesCreateSchema.parse({ ...target, kind: 'outcome', outcome: 'won', occurredAt });
  const value = `"feedback":null,"outcome":"won","amount":null,"currency":null,"note":null,"occurredAt":"${occurredAt}"`;
  expect(salesRequestText(id(9), sale)).toBe(
    `{"customerId":"${id(9)}",${value},"requestId":"${id(1)}","accountId":"${id(2)}",` +
      `"conversationId":"${id(3)}","quoteId":null,"kind":"outcome"}`,
  );
  const { feedback, outcome, amount, currency, note } = sale;
  const correction = {
    value: { occurredAt, note, currency, amount, outcome, feedback },
    reason: 'typo',
    action: 'correct',
    expectedVersion: 1,
    requestId: id(1),
    id: id(7),
  } as const;
  expect(salesRequestText(id(9), correction)).toBe(
    `{"customerId":"${id(9)}","id":"${id(7)}","requestId":"${id(1)}","expectedVersion":1,` +
      `"action":"correct","reason":"typo","value":{${value}}}`,
  );
});
