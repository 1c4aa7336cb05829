import { expect, test } from 'vitest';
import { confirmedSend, sendStateText } from './send-state.ts';

test.each([
  // status, confirmed without and with the channel's id, words
  ['queued', false, false, '等待发送'],
  ['sending', false, false, '发送中'],
  ['unknown', false, false, '发送状态未确认，请人工核对'],
  ['accepted', false, true, '发送状态未确认，请人工核对'],
  ['sent', true, true, '已发送'],
  ['delivered', true, true, '已发送'],
  ['read', true, true, '已发送'],
  ['failed', false, false, '发送失败，可重试'],
])('%s', (status, withoutId, withId, text) => {
  expect(confirmedSend({ status, providerMessageId: '' })).toBe(withoutId);
  expect(confirmedSend({ status, providerMessageId: 'wamid.1' })).toBe(withId);
  expect(sendStateText(status)).toBe(text);
});

test('no message is no evidence', () => {
  expect(confirmedSend(null)).toBe(false);
});
