import { expect, test } from 'vitest';
import { sameAction, taskText } from './task-mirror.ts';

const due = '2026-03-10T01:00:00.000Z';
const long = `发样品 ${'  很急'.repeat(100)}`;

test.each([
  ['回访', null, '回访', null, true],
  [' 发  ＰＩ ', due, '发 PI', '2026-03-10T09:00:00+08:00', true],
  [taskText(long), null, long, null, true],
  ['回访', null, '报价', null, false],
  ['回访', due, '回访', null, false],
  ['回访', due, '回访', '2026-03-11T01:00:00.000Z', false],
  ['回访', 'soon', '回访', 'soon', false],
  ['', null, '', null, false],
  ['  ', null, null, null, false],
])('whether a task stands for the next action (%#)', (text, dueAt, nextAction, nextDueAt, same) => {
  expect(sameAction({ text, dueAt }, { text: nextAction, dueAt: nextDueAt })).toBe(same);
});

test('a task holds the first 300 characters of a next action', () => {
  expect(taskText('📦'.repeat(301))).toBe('📦'.repeat(300));
});
