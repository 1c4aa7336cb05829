import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { newDataRoot } from '../test/builders/api-process.ts';
import { freePort } from '../test/engines/server-process.ts';
import { patience } from '../test/patience.ts';
import { openDataRoot } from './data-root.ts';
import { DesktopServices } from './services.ts';

test('an API server may upgrade as long as it needs; one that neither starts nor stops is ended by force', async () => {
  const root = newDataRoot();
  const { environment, lock } = await openDataRoot(root, async () => 'DIRECT');
  const isUpgraded = join(root, 'upgraded');
  // Says that it upgrades, and later hangs before it comes to the server's first line.
  const upgradeAndHang = `
    import { existsSync } from 'node:fs';
    process.send('upgrading');
    while (!existsSync(${JSON.stringify(isUpgraded)})) await new Promise((go) => setTimeout(go, 20));
    await new Promise((sent) => process.send('upgraded', sent));
    for (;;);`;
  Object.assign(environment, {
    WEB_PORT: String(await freePort()),
    NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(upgradeAndHang)}`,
  });
  let looks = 0;
  const lines: string[] = [];
  const [onFailure, onUpgrade] = [vi.fn(), vi.fn()];
  const services = new DesktopServices({
    environment,
    lock: {
      ...lock,
      get launchId() {
        looks += 1;
        return lock.launchId;
      },
    },
    startedAt: new Date(),
    log: (line) => lines.push(line),
    scriptProcess: () => ({ executable: process.execPath, environment }),
    beforeStart: async () => {},
    isQuitting: () => false,
    onUpgrade,
    onFailure,
  });
  vi.useFakeTimers({ toFake: ['performance', 'setTimeout', 'clearTimeout'], shouldAdvanceTime: true });
  const givenUp = expect(services.startServices()).rejects.toThrow(
    '服务未在 90 秒内就绪，请查看 .data/logs/desktop-api.log',
  );
  await vi.waitFor(() => expect(onUpgrade).toHaveBeenCalled(), patience);
  vi.advanceTimersByTime(900_000);
  const looksBefore = looks;
  await vi.waitFor(() => expect(looks).toBeGreaterThan(looksBefore + 1), patience);
  expect(services.apiPid).toBeDefined();

  writeFileSync(isUpgraded, '');
  await vi.waitFor(() => {
    if (vi.getTimerCount() === 0) vi.advanceTimersByTime(90_000);
    expect(vi.getTimerCount()).toBe(1);
  }, patience);
  // A quit while the server is being given up: it must not leave it running.
  const stopped = services.stopServices().then(() => services.apiPid);
  vi.advanceTimersByTime(32_000);
  expect(lines.at(-1)).toMatch(/^forcing owned child shutdown pid=\d+$/);
  expect(await stopped).toBeUndefined();
  await givenUp;
  vi.useRealTimers();
  expect([services.webOrigin, onFailure.mock.calls.length]).toEqual([undefined, 0]);
});
