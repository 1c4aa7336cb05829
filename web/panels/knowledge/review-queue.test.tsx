import { QueryClientProvider } from '@tanstack/react-query';
import { expect, onTestFinished, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { emptyKnowledgeReview } from '../../../shared/knowledge/knowledge.ts';
import { queryClient } from '../../api/query-client.ts';
import { KnowledgeReviewQueue } from './review-queue.tsx';

test('what another window has sorted leaves the queue with the refusal', async () => {
  const entryOf = (id: string) => ({
    id,
    createdAt: '2026-01-05T01:07:00.000Z',
    data: { kind: 'case', source: { title: 'AI' }, response: id, reusableLines: [id] },
    review: { ...emptyKnowledgeReview(), status: 'pending' },
  });
  let entries = ['交期 30 天', '不含税'].map(entryOf);
  vi.spyOn(window, 'fetch').mockImplementation(async (_, options) => {
    if (options?.method !== 'POST') return Response.json(entries);
    return Response.json(
      { error: '选中的条目已不存在或无权整理', code: 'KNOWLEDGE_NOT_FOUND' },
      { status: 404 },
    );
  });
  onTestFinished(() => {
    vi.restoreAllMocks();
    queryClient.clear();
  });
  await render(
    <QueryClientProvider client={queryClient}>
      <KnowledgeReviewQueue />
    </QueryClientProvider>,
  );
  await page.getByText('待整理 2 条').click();
  await page.getByLabelText('全选待整理').click();
  entries = entries.slice(1);
  await page.getByRole('button', { name: '标记已确认' }).click();
  await expect.element(page.getByText('选中的条目已不存在或无权整理')).toBeVisible();
  await expect.element(page.getByText('待整理 1 条')).toBeVisible();
});
