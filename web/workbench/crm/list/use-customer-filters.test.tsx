import { QueryClientProvider } from '@tanstack/react-query';
import { expect, onTestFinished, test, vi } from 'vitest';
import { renderHook } from 'vitest-browser-react';
import { queryClient } from '../../../api/query-client.ts';
import { useCustomerFilters } from './use-customer-filters.ts';

test('another choice begins on its first page, also one that was looked through before', async () => {
  vi.spyOn(window, 'fetch').mockImplementation(async () => Response.json([]));
  onTestFinished(() => {
    vi.restoreAllMocks();
    queryClient.clear();
  });
  const { result, act } = await renderHook(() => useCustomerFilters(undefined, undefined), {
    wrapper: ({ children }) => <QueryClientProvider client={queryClient}>{children}</QueryClientProvider>,
  });
  for (const views of [['today', 'all'], ['all']] as const) {
    await act(() => result.current.setPage(3));
    for (const view of views) await act(() => result.current.chooseView(view));
    expect(result.current.page).toBe(1);
  }
});
