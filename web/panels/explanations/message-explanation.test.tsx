import { QueryClientProvider } from '@tanstack/react-query';
import { afterEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { queryClient, readFailedAgain } from '../../api/query-client.ts';
import { queryKeys } from '../../api/query-keys.ts';
import { ModelReadinessContext } from '../../settings/ai-models/model-readiness.ts';
import { MessageExplanation } from './message-explanation.tsx';

afterEach(() => {
  vi.restoreAllMocks();
  queryClient.clear();
});

test('an explanation that is opened again costs nothing; only one button asks for a new one', async () => {
  const asked: boolean[] = [];
  const answers = [
    () => Response.json({ error: '解释超时', code: 'EXPLANATION_TIMEOUT' }, { status: 504 }),
    () =>
      Response.json({ question: '问价格', subtext: '在比价', caution: '先核对', createdAt: '2026-01-01' }),
  ];
  vi.spyOn(window, 'fetch').mockImplementation(async (_address, options) => {
    if (options?.method !== 'POST') return Response.json([{ id: 'p', model: 'm-1' }]);
    asked.push(JSON.parse(String(options.body)).refresh);
    return (answers[asked.length - 1] ?? answers[1])?.() as Response;
  });
  queryClient.setQueryData(queryKeys.aiProviders, [{ id: 'p', model: 'm-1' }] as never);
  const readiness = { ready: true, loaded: true, providerId: 'p', translationProviderId: 'p' };
  const actions = { showBanner: false, skip() {}, open() {}, add() {} };
  const shown = (isOpen: boolean) => (
    <QueryClientProvider client={queryClient}>
      <ModelReadinessContext value={{ ...readiness, ...actions }}>
        {isOpen && <MessageExplanation messageId="m" />}
      </ModelReadinessContext>
    </QueryClientProvider>
  );
  const { rerender } = await render(shown(true));
  await expect.element(page.getByText('解释超时')).toBeVisible();
  await rerender(shown(false));
  await rerender(shown(true));
  readFailedAgain();
  await page.getByRole('button', { name: '重试' }).click();
  await expect.element(page.getByText('在比价')).toBeVisible();
  await rerender(shown(false));
  await rerender(shown(true));
  await expect.element(page.getByText('在比价')).toBeVisible();
  expect(asked).toEqual([false, false]);
  await page.getByRole('button', { name: '重新解释（调用模型）' }).click();
  await expect.poll(() => asked).toEqual([false, false, true]);
});
