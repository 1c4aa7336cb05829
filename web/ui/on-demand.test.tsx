import { Suspense } from 'react';
import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { ErrorBoundary } from './error-boundary.tsx';
import { onDemand } from './on-demand.tsx';

test('a screen whose code could not be loaded is loaded when the user asks again', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const load = vi.fn().mockRejectedValueOnce(new TypeError('Failed to fetch dynamically imported module'));
  load.mockResolvedValue(() => <p>设置</p>);
  const Screen = onDemand(load);
  const screen = await render(
    <ErrorBoundary title="无法显示" description="请重试。">
      <Suspense fallback="正在读取">
        <Screen />
      </Suspense>
    </ErrorBoundary>,
  );
  await screen.getByRole('button', { name: '重新加载' }).click();
  await expect.element(screen.getByText('设置')).toBeVisible();
  expect(load).toHaveBeenCalledTimes(2);
});
