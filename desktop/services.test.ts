import { expect, test, vi } from 'vitest';
import { newDataRoot } from '../test/builders/api-process.ts';
import { freePort } from '../test/engines/server-process.ts';
import { openDataRoot } from './data-root.ts';
import { DesktopServices } from './services.ts';

test('an API server that neither starts nor stops is given up, and ended by force', async () => {
  const { environment, lock } = await openDataRoot(newDataRoot(), async () => 'DIRECT');
  Object.assign(environment, {
    WEB_PORT: String(await freePort()),
    // Hangs before it comes to the server's first line.
    NODE_OPTIONS: '--import=data:text/javascript,for(;;);',
  });
  const lines: string[] = [];
  const onFailure = vi.fn();
  const services = new DesktopServices({
    environment,
    lock,
    startedAt: new Date(),
    log: (line) => lines.push(line),
    scriptProcess: () => ({ executable: process.execPath, environment }),
    beforeStart: async () => {},
    isQuitting: () => false,
    onFailure,
  });
  vi.useFakeTimers({ toFake: ['performance', 'setTimeout', 'clearTimeout'], shouldAdvanceTime: true });
  const givenUp = expect(services.startServices()).rejects.toThrow(
    '服务未在 90 秒内就绪，请查看 .data/logs/desktop-api.log',
  );
  await vi.waitFor(() => expect(services.apiPid).toBeDefined(), 10_000);
  await vi.waitFor(() => {
    if (vi.getTimerCount() === 0) vi.advanceTimersByTime(90_000);
    expect(vi.getTimerCount()).toBe(1);
  }, 10_000);
  // A quit while the server is being given up: it must not leave it running.
  const stopped = services.stopServices().then(() => services.apiPid);
  vi.advanceTimersByTime(32_000);
  expect(lines.at(-1)).toMatch(/^forcing owned child shutdown pid=\d+$/);
  expect(await stopped).toBeUndefined();
  await givenUp;
  vi.useRealTimers();
  expect([services.webOrigin, onFailure.mock.calls.length]).toEqual([undefined, 0]);
});
