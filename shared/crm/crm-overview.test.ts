import { expect, test } from 'vitest';
import {
  activityChange,
  customOverviewRange,
  previousOverviewRange,
  sortOverviewWork,
  type WorkTab,
  workInTab,
} from './crm-overview.ts';

// 11:00 on a Wednesday in China.
const now = Date.parse('2024-05-08T03:00:00Z');

const row = (id: string, dueAt: string | null, given: object = {}) => ({
  id,
  dueAt,
  kind: 'client-task' as const,
  verification: 'confirmed' as const,
  ...given,
});
const rows = [
  row('undated', null),
  row('next week', '2024-05-12T16:00:00.000Z'),
  row('sunday', '2024-05-12T15:59:59.000Z'),
  row('tonight', '2024-05-08T15:59:59.000Z'),
  row('midnight', '2024-05-08T16:00:00.000Z'),
  row('late', '2024-05-08T02:59:59.000Z'),
  row('doubtful', '2024-05-08T02:00:00.000Z', { verification: 'unverified' }),
  row('quote', '2024-05-07T15:59:59.000Z', { kind: 'quote' }),
  row('a chat without a plan', null, { kind: 'unplanned', verification: undefined }),
  row('suggested', '2024-05-06T02:00:00.000Z', { kind: 'followup', verification: 'unverified' }),
];

test.each<[WorkTab, string[]]>([
  ['overdue', ['late']],
  ['today', ['late', 'tonight']],
  ['week', ['quote', 'doubtful', 'late', 'tonight', 'midnight', 'sunday', 'suggested']],
  ['quotes', ['quote']],
  ['unplanned', ['a chat without a plan']],
  [
    'all',
    [
      ...['quote', 'doubtful', 'late', 'tonight', 'midnight', 'sunday', 'next week', 'undated'],
      ...['suggested', 'a chat without a plan'],
    ],
  ],
])('the tab "%s" holds its work by due time', (tab, ids) => {
  const shown = sortOverviewWork(rows).filter((item) => workInTab(item, tab, now));
  expect(shown.map(({ id }) => id)).toEqual(ids);
});

test('a range is made of whole days in China, and its change is measured by the time before', () => {
  const day = customOverviewRange('2024-03-01', '2024-03-01');
  expect(day).toEqual({ start: '2024-02-29T16:00:00.000Z', end: '2024-03-01T16:00:00.000Z' });
  expect(previousOverviewRange(day, 'custom')).toEqual({ start: '2024-02-28T16:00:00.000Z', end: day.start });
  expect(previousOverviewRange(day, 'month')).toEqual({ start: '2024-01-31T16:00:00.000Z', end: day.start });
  expect(() => customOverviewRange('2024-02-30', '2024-03-01')).toThrow('请选择有效日期');
  // The year is being typed.
  expect(() => customOverviewRange('0202-03-01', '2024-03-01')).toThrow('请选择有效日期');
  expect(() => customOverviewRange('2024-03-02', '2024-03-01')).toThrow('结束日期不能早于开始日期');
  expect([activityChange(3, 0), activityChange(3, 2)]).toEqual([null, 50]);
});
