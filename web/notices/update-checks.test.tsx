import { afterEach, expect, test, vi } from 'vitest';
import type { UpdateStatus } from '../../shared/operations/update-status.ts';
import {
  scheduleUpdateChecks,
  shouldShowUpdate,
  skippedUpdateVersion,
  skipUpdateVersion,
} from './update-checks.ts';

afterEach(() => {
  vi.useRealTimers();
  localStorage.clear();
});

const available = (version: string, mandatory = false): UpdateStatus => ({
  state: 'available',
  currentVersion: '1.0.0',
  message: '',
  manifest: { version, notes: [], url: 'https://updates.example/setup.exe', mandatory },
});

test.each<{ name: string; update: UpdateStatus; kept: string; shown: boolean }>([
  { name: 'a new version', update: available('1.2.0'), kept: '', shown: true },
  { name: 'a skipped one', update: available('1.2.0'), kept: '1.2.0', shown: false },
  { name: 'one newer than the skipped', update: available('1.3.0'), kept: '1.2.0', shown: true },
  {
    name: 'a skipped one that became mandatory',
    update: available('1.2.0', true),
    kept: '1.2.0',
    shown: true,
  },
  { name: 'one whose skipping can’t be read', update: available('1.2.0'), kept: '1.2', shown: true },
  { name: 'none', update: { ...available('1.2.0'), state: 'latest' }, kept: '', shown: false },
])('tells of a new version: $name', ({ update, kept, shown }) => {
  localStorage.setItem('vorn.skipped-update-version', kept);
  expect(shouldShowUpdate(update, skippedUpdateVersion())).toBe(shown);
});

test('only what need not be installed can be skipped', () => {
  expect(skipUpdateVersion(available('1.2.0', true))).toBe(false);
  expect(skipUpdateVersion(available('1.2.0'))).toBe(true);
  expect(skippedUpdateVersion()).toBe('1.2.0');
});

test('updates are looked for 30 s after the start and then daily; a failed look changes nothing', async () => {
  vi.useFakeTimers();
  const check = vi.fn<() => Promise<UpdateStatus>>();
  check.mockRejectedValueOnce(new Error('offline')).mockResolvedValue(available('1.2.0'));
  const onResult = vi.fn();
  const stop = scheduleUpdateChecks(check, onResult);
  await vi.advanceTimersByTimeAsync(30_000);
  expect([check.mock.calls.length, onResult.mock.calls.length]).toEqual([1, 0]);
  await vi.advanceTimersByTimeAsync(24 * 3_600_000);
  expect([check.mock.calls.length, onResult.mock.calls.length]).toEqual([2, 1]);
  stop();
  await vi.advanceTimersByTimeAsync(24 * 3_600_000);
  expect(check).toHaveBeenCalledTimes(2);
});
