import { expect, test } from 'vitest';
import type { HistoryPhoneRequest } from './history-records.ts';
import {
  advanceHistorySync,
  type HistorySyncEvent,
  type HistorySyncState,
  historySyncSummary,
} from './history-sync.ts';

const at = '2026-03-01T10:00:00.000Z';
const batch = { type: 'history', runId: 'run', at, conversations: ['c1'], messages: ['m1', 'm2'] } as const;

function after(...events: HistorySyncEvent[]): HistorySyncState | null {
  return events.reduce<HistorySyncState | null>(advanceHistorySync, null);
}

test.each<[string, HistorySyncEvent[], Partial<HistorySyncState>]>([
  ['the last batch of a recent history', [{ ...batch, syncType: 3, progress: 100 }], { status: 'completed' }],
  ['a first push', [{ ...batch, syncType: 0, progress: 100 }], { status: 'syncing', progress: 100 }],
  [
    'a last batch of which messages still wait',
    [{ ...batch, syncType: 3, progress: 100, pendingMessages: 2 }],
    { status: 'paused', phase: 'partial', completedAt: null },
  ],
  [
    'a batch after one that was the last',
    [{ ...batch, syncType: 3, progress: 100 }, batch],
    { status: 'syncing', progress: 100, completedAt: null, receivedBatches: 2, messageIds: ['m1', 'm2'] },
  ],
  [
    'a message that turns up unfinished',
    [
      { ...batch, syncType: 6, progress: 100 },
      { type: 'pending', at, count: 1 },
    ],
    { status: 'paused', explicitCompletion: false },
  ],
  ['silence', [batch, { type: 'idle', at: '2026-03-01T10:02:00.000Z' }], { status: 'paused' }],
  ['a short pause', [batch, { type: 'idle', at: '2026-03-01T10:01:59.999Z' }], { status: 'syncing' }],
  ['a failure', [batch, { type: 'error', at, message: 'No space' }], { status: 'paused', error: 'No space' }],
  [
    'a batch after a failure',
    [batch, { type: 'error', at, message: 'No space' }, batch],
    { status: 'syncing' },
  ],
])('%s', (_name, events, expected) => {
  expect(after(...events)).toMatchObject(expected);
});

test('only a start or a batch begins a run', () => {
  expect(after({ type: 'idle', at }, { type: 'pending', at, count: 1 })).toBeNull();
  expect(after({ type: 'start', runId: 'run', at })).toMatchObject({ status: 'syncing', messageIds: [] });
});

test('one phase tells pages what goes on', () => {
  const run = after(batch) as HistorySyncState;
  const request = (status: HistoryPhoneRequest['status']): Partial<HistorySyncState> => ({
    phoneRequest: { id: 'r', kind: 'initial', startedAt: at, status },
  });
  const cases: [Partial<HistorySyncState>, string][] = [
    [{}, 'receiving'],
    [{ phase: 'processing' }, 'processing'],
    [{ status: 'paused' }, 'partial'],
    [{ status: 'completed', explicitCompletion: true }, 'completed'],
    [{ status: 'completed', explicitCompletion: false }, 'partial'],
    [request('submitting'), 'requesting'],
    [request('accepted'), 'waiting'],
    [request('no-response'), 'partial'],
    [request('failed'), 'failed'],
    [{ ...request('waiting'), error: 'No space' }, 'failed'],
    [{ error: 'No space', cancelled: true }, 'cancelled'],
  ];
  for (const [change, phase] of cases) {
    expect([change, historySyncSummary({ ...run, ...change }).phase]).toEqual([change, phase]);
  }
  const summary = historySyncSummary({ ...run, receivedMessageIds: ['a'] });
  expect(summary).toMatchObject({ conversations: 1, messages: 2, receivedMessages: 1 });
  expect(summary).not.toHaveProperty('messageIds');
});
