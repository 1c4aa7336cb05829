import { QueryClientProvider } from '@tanstack/react-query';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { queryClient } from '../../api/query-client.ts';
import { type CaptureNotice, KnowledgeCaptureNotice } from './capture-notice.tsx';

test('what was kept of a draft is tagged, also when its notice has gone, and taken back', async () => {
  const asked: [path: string, body: unknown][] = [];
  vi.spyOn(window, 'fetch').mockImplementation(async (address, options) => {
    if (options?.method === 'POST') {
      asked.push([String(address).replace(/.*\/knowledge/, ''), JSON.parse(String(options.body))]);
    }
    return Response.json({ ok: true });
  });
  const cleared = vi.fn();
  const shown = (notice?: CaptureNotice) => (
    <QueryClientProvider client={queryClient}>
      <KnowledgeCaptureNotice notice={notice} onClear={cleared} />
    </QueryClientProvider>
  );
  const capture = { captureId: 'c', entryId: 'e', content: '交期 30 天', merged: true };
  const { rerender } = await render(shown({ id: '1', capture }));
  await expect.poll(() => document.body.textContent).toContain('与已有条目相似，已合并');
  await page.getByRole('button', { name: '补充标签' }).click();
  await rerender(shown());
  await userEvent.type(page.getByLabelText('收录知识标签'), '交期，, 付款{Enter}');
  await expect.element(page.getByText('标签已补充，条目仍在待整理')).toBeVisible();

  await rerender(shown({ id: '2', capture: { ...capture, merged: false } }));
  await expect.element(page.getByText('标签已补充，条目仍在待整理')).not.toBeInTheDocument();
  await page.getByRole('button', { name: '撤销' }).click();
  await expect.poll(() => cleared.mock.calls.length).toBeGreaterThan(0);
  expect(asked).toEqual([
    ['/batch', { ids: ['e'], action: 'tags', tags: ['交期', '付款'] }],
    ['/captures/c/undo', {}],
  ]);
  vi.restoreAllMocks();
});
