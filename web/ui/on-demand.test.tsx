import { Suspense, useState } from 'react';
import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { ErrorBoundary } from './error-boundary.tsx';
import { loadScreensAhead, onDemand } from './on-demand.tsx';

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

test('a window whose code could not be loaded leaves what is typed around it, and comes when it is opened again', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const load = vi.fn().mockRejectedValueOnce(new TypeError('Failed to fetch dynamically imported module'));
  load.mockResolvedValue(() => <p>使用帮助</p>);
  const Help = onDemand<{ onClose: () => void }>(load);
  function Page() {
    const [isOpen, setIsOpen] = useState(false);
    return (
      <Suspense>
        <input aria-label="消息" />
        <button type="button" onClick={() => setIsOpen(true)}>
          帮助
        </button>
        {isOpen && <Help onClose={() => setIsOpen(false)} />}
      </Suspense>
    );
  }
  const screen = await render(<Page />);
  await screen.getByLabelText('消息').fill('USD 12');
  await screen.getByRole('button', { name: '帮助' }).click();
  await screen
    .getByRole('dialog', { name: '暂时无法打开' })
    .getByRole('button', { name: '关闭', exact: true })
    .click();
  await expect.element(screen.getByLabelText('消息')).toHaveValue('USD 12');
  await screen.getByRole('button', { name: '帮助' }).click();
  await expect.element(screen.getByText('使用帮助')).toBeVisible();
});

test('what was loaded ahead opens at once, and what could not be is asked for when it is shown', async () => {
  const Customers = onDemand(async () => () => <p>客户</p>);
  const load = vi.fn().mockRejectedValueOnce(new TypeError('Failed to fetch dynamically imported module'));
  load.mockResolvedValue(() => <p>设置</p>);
  const Settings = onDemand(load);
  await expect(loadScreensAhead()).rejects.toThrow('Failed to fetch');

  const Wait = vi.fn(() => null);
  const screen = await render(<Suspense fallback={<Wait />}>{<Customers />}</Suspense>);
  await expect.element(screen.getByText('客户')).toBeVisible();
  expect(Wait).not.toHaveBeenCalled();
  await screen.rerender(<Suspense fallback={<Wait />}>{<Settings />}</Suspense>);
  await expect.element(screen.getByText('设置')).toBeVisible();
});

test('a screen that is open when its turn comes keeps what is typed in it', async () => {
  const Note = onDemand(async () => () => <input aria-label="备注" />);
  const screen = await render(<Suspense>{<Note />}</Suspense>);
  await screen.getByLabelText('备注').fill('USD 12');
  await loadScreensAhead();
  await screen.rerender(<Suspense>{<Note />}</Suspense>);
  expect(screen.getByLabelText('备注').element()).toHaveProperty('value', 'USD 12');
});
