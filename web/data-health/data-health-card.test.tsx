import { QueryClientProvider } from '@tanstack/react-query';
import { afterEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { checkData } from '../../shared/data-health/check-data.ts';
import type { DataBridge } from '../../shared/data-safety/data-bridge.ts';
import { queryClient } from '../api/query-client.ts';
import { type Shell, ShellContext } from '../shell/shell-context.ts';
import { DataHealthCard } from './data-health-card.tsx';

const noRecords = { products: [], contacts: [], documents: [], lanes: [], usesOcean: false };

afterEach(() => {
  vi.restoreAllMocks();
  delete window.vornData;
  queryClient.clear();
});

test('a backup that is missing is made right there, and a list that cannot be read is no clean result', async () => {
  const status = { lastSuccessfulAt: null as string | null, busy: false, restartRequired: false };
  const unread = Promise.withResolvers<typeof status>();
  window.vornData = {
    status: vi.fn(async () => ({ ...status })).mockReturnValueOnce(unread.promise),
    async backup() {
      status.lastSuccessfulAt = new Date().toISOString();
      return { name: 'today.zip', bytes: 3_145_728, restartRequired: false };
    },
    onProgress: () => () => {},
  } as unknown as DataBridge;
  let isServing = true;
  vi.spyOn(window, 'fetch').mockImplementation(async (address) => {
    if (!isServing) return Response.json({ error: '数据库忙' }, { status: 503 });
    const lastBackupAt = new URL(String(address), location.href).searchParams.get('lastBackupAt');
    const backups = { lastBackupAt, backupAvailable: lastBackupAt !== null };
    return Response.json(checkData({ ...noRecords, ...backups }, new Date()));
  });
  await render(
    <QueryClientProvider client={queryClient}>
      <ShellContext value={{} as Shell}>
        <DataHealthCard />
      </ShellContext>
    </QueryClientProvider>,
  );

  await expect.element(page.getByText('资料检查完成，正在读取备份记录…')).toBeVisible();
  unread.resolve({ ...status });
  await expect.element(page.getByText('从未备份 · 1 项')).toBeVisible();
  await page.getByRole('button', { name: '立即备份' }).click();
  await expect.element(page.getByText('备份完成：today.zip · 3.00 MB')).toBeVisible();
  await expect.element(page.getByText('资料完整，没有发现问题')).toBeVisible();

  isServing = false;
  await page.getByRole('button', { name: '重新体检' }).click();
  await expect.element(page.getByText('本次体检没有完成：数据库忙', { exact: false })).toBeVisible();
  await expect.element(page.getByText('资料完整，没有发现问题')).not.toBeInTheDocument();
});
