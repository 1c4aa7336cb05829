import { QueryClientProvider } from '@tanstack/react-query';
import { afterEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { queryClient } from '../api/query-client.ts';
import { queryKeys } from '../api/query-keys.ts';
import { SendingNotices } from './sending-notices.tsx';

afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
  queryClient.clear();
});

test('a message that waits for its turn is told only when that takes long', async () => {
  const settings = { updateFeedUrl: '', conversationHourlyLimit: 0, globalHourlyLimit: 0 };
  const status = { settings, warnings: ['磁盘空间不足'], queued: 1, waiting: [], failed: [] };
  vi.spyOn(window, 'fetch').mockImplementation(async () => Response.json(status));
  queryClient.setQueryData(queryKeys.sendQueue, status);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  await render(
    <QueryClientProvider client={queryClient}>
      <SendingNotices />
    </QueryClientProvider>,
  );
  await expect.element(page.getByText('磁盘空间不足')).toBeVisible();
  vi.advanceTimersByTime(9000);
  expect(page.getByRole('status').elements()).toEqual([]);
  vi.advanceTimersByTime(1000);
  await expect.element(page.getByRole('status')).toHaveTextContent('1 条消息正在处理');
});
