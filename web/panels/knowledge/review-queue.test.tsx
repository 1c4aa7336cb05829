import { QueryClientProvider } from '@tanstack/react-query';
import { expect, onTestFinished, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { emptyKnowledgeReview } from '../../../shared/knowledge/knowledge.ts';
import { queryClient } from '../../api/query-client.ts';
import { KnowledgeReviewQueue } from './review-queue.tsx';

/** A queue of these conclusions, on a server that answers what sorts them with `sort`. */
async function showQueue(texts: readonly string[], sort: (ids: string[]) => Response) {
  const entries = texts.map((id) => ({
    id,
    createdAt: '2026-01-05T01:07:00.000Z',
    data: { kind: 'case', source: { title: 'AI' }, response: id, reusableLines: [id] },
    review: { ...emptyKnowledgeReview(), status: 'pending' },
  }));
  vi.spyOn(window, 'fetch').mockImplementation(async (_, options) =>
    options?.method === 'POST' ? sort(JSON.parse(String(options.body)).ids) : Response.json(entries),
  );
  onTestFinished(() => {
    vi.restoreAllMocks();
    queryClient.clear();
  });
  await render(
    <QueryClientProvider client={queryClient}>
      <KnowledgeReviewQueue />
    </QueryClientProvider>,
  );
  await page.getByText(`待整理 ${texts.length} 条`).click();
  await page.getByLabelText('全选待整理').click();
  return entries;
}

test('what another window has sorted leaves the queue with the refusal', async () => {
  const refusal = { error: '选中的条目已不存在或无权整理', code: 'KNOWLEDGE_NOT_FOUND' };
  const entries = await showQueue(['交期 30 天', '不含税'], () => Response.json(refusal, { status: 404 }));
  entries.shift();
  await page.getByRole('button', { name: '标记已确认' }).click();
  await expect.element(page.getByText('选中的条目已不存在或无权整理')).toBeVisible();
  await expect.element(page.getByText('待整理 1 条')).toBeVisible();
});

test('a long queue is drawn in parts, and sorted at once', async () => {
  const parts: number[] = [];
  const entries = await showQueue(
    Array.from({ length: 230 }, (_, place) => `结论 ${place}`),
    (ids) => {
      parts.push(ids.length);
      entries.splice(0, ids.length);
      return Response.json({});
    },
  );
  expect(page.getByLabelText(/^选择结论/).elements()).toHaveLength(100);
  await page.getByRole('button', { name: '显示更多 · 还有 130 条' }).click();
  expect(page.getByLabelText(/^选择结论/).elements()).toHaveLength(200);
  await page.getByRole('button', { name: '标记已确认' }).click();
  await expect.element(page.getByText('待整理 0 条')).toBeVisible();
  expect(parts).toEqual([100, 100, 30]);
});
