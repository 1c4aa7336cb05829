import { afterEach, expect, test, vi } from 'vitest';
import type { HistoryPhase, HistoryTasks } from '../../shared/history/history-records.ts';
import { requestDeviceHistory } from './device-history.ts';
import { HistoryTaskNotifier } from './finished-tasks.ts';

afterEach(() => {
  vi.restoreAllMocks();
  localStorage.clear();
});

/** The tasks of one account: its phone's, and a file with the batch id "1". */
function tasks(phase: HistoryPhase, fileStatus: string, scope = 'a'): HistoryTasks {
  const account = { id: 'a', name: '北美销售', sync: { runId: 'run', phase } };
  const batch = { accountId: 'a', batchId: '1', status: fileStatus };
  return { scope, accounts: [account], imports: [batch] } as unknown as HistoryTasks;
}

test('a task that ends is announced once; one that was cancelled or had ended before is not', () => {
  const notifier = new HistoryTaskNotifier();
  const collect = (...given: Parameters<typeof tasks>) => notifier.collect(tasks(...given), localStorage);
  expect(collect('receiving', 'processing')).toEqual([]);
  expect(collect('cancelled', 'cancelled')).toEqual([]);
  expect(collect('completed', 'partial')).toEqual(['北美销售']);
  expect(collect('completed', 'partial')).toEqual([]);
  expect(collect('completed', 'partial', 'a:b')).toEqual([]);

  const afterRestart = new HistoryTaskNotifier();
  afterRestart.collect(tasks('receiving', 'processing'), localStorage);
  expect(afterRestart.collect(tasks('completed', 'completed'), localStorage)).toEqual([]);
});

test('the phone is asked for one conversation after the other, and one that fails stops none', async () => {
  const asked: string[] = [];
  vi.spyOn(window, 'fetch').mockImplementation(async (address) => {
    const [, id = ''] = /conversations\/(\w+)/.exec(String(address)) ?? [];
    asked.push(id);
    return id === 'two' ? Response.json({ error: '会话不存在' }, { status: 404 }) : Response.json({});
  });
  const request = requestDeviceHistory('a', ['one', 'two', 'three']);
  expect(requestDeviceHistory('a')).toBe(request);
  expect(await request).toEqual({ message: '已提交；会话不存在；已提交' });
  expect(asked).toEqual(['one', 'two', 'three']);
});
