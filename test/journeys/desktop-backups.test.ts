import { once } from 'node:events';
import { cpSync, existsSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { expect, onTestFinished, vi } from 'vitest';
import { preparedDatabase } from '../../server/db/open-database.ts';
import { runtimeRecord } from '../builders/api-process.ts';
import { buildDataRoot, masterKey } from '../builders/data-root.ts';
import { accounts, expectNothingLeft, handOf, openDesktop, test } from '../builders/desktop.ts';
import { takeSeat } from '../builders/desktop-hand.ts';
import { patience } from '../patience.ts';

async function listen(port: number): Promise<void> {
  const server = createServer().listen(port, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => void server.close());
}

test('the window says why a start takes long, and nothing in it fails while a backup is made', async () => {
  const root = buildDataRoot({ '.data/dev-master.key': masterKey });
  cpSync(preparedDatabase, join(root, '.data/whatsapp/pgdata'), { recursive: true });
  const hasSeen = join(root, 'seen');
  const waitInWorker = `
    import { existsSync } from 'node:fs';
    const isWorker = process.argv[1]?.endsWith('worker.ts');
    while (isWorker && !existsSync(${JSON.stringify(hasSeen)})) await new Promise((go) => setTimeout(go, 20));`;
  const NODE_OPTIONS = `--import=data:text/javascript,${encodeURIComponent(waitInWorker)}`;
  const { see, evaluate } = await openDesktop({ NODE_OPTIONS }, root);
  await see('window');
  const text = 'document.body.innerText';
  await expect.poll(() => evaluate(text)).toContain('自动备份：正在校验备份 80%');
  expect(runtimeRecord(root)).toBeUndefined();
  writeFileSync(hasSeen, '');
  await expect.poll(() => evaluate(text)).toContain('账号');

  await evaluate('void (location.href = "?view=diagnostics#backup")');
  /** Presses a button of the page, and says whether it could be pressed. */
  const press = (label: string) =>
    evaluate(`[...document.querySelectorAll('button:enabled')]
      .filter((button) => button.textContent === '${label}').map((button) => button.click()).length === 1`);
  await expect.poll(() => press('刷新')).toBe(true);
  await evaluate(`{
    window.failures = new Set();
    const look = () => ${text}.match(/.*(中断|不可用，).*/g)?.forEach((line) => failures.add(line));
    new MutationObserver(look).observe(document.body, { subtree: true, childList: true, characterData: true });
  }`);
  rmSync(hasSeen);
  await expect.poll(() => press('立即备份')).toBe(true);
  await expect.poll(() => evaluate(text)).toContain('正在校验备份 80%');
  // It can't be pressed while the page is reading already, which does as well.
  await press('刷新');
  writeFileSync(hasSeen, '');
  await expect.poll(() => evaluate(text)).toContain('已完成：');
  expect(await evaluate('[...failures]')).toEqual([]);
});

test('a backup comes back through the window, and the program starts again on it', async () => {
  const { root, ended, see, evaluate, act } = await openDesktop();
  await see('window');
  const { pid: firstPid } = runtimeRecord(root) ?? {};
  // While the services rest, another program takes their port: the page moves with them to the next one.
  await evaluate('history.replaceState(null, "", "?view=diagnostics#backup")');
  const port = Number(await evaluate('location.port'));
  act({ do: 'evaluate', call: 0, expression: 'vornData.backup()' });
  await vi.waitFor(() => listen(port), patience);
  await expect
    .poll(() => evaluate('location.port + location.search + location.hash'))
    .toMatch(new RegExp(`^(?!${port})\\d+\\?view=diagnostics#backup$`));
  expect(await evaluate(accounts)).toEqual([]);

  await evaluate('vornData.openDirectory()');
  expect((await see('fileManager')).folder).toBe(join(root, 'app/Ostrel/backup'));
  writeFileSync(join(root, '.data/later.txt'), 'made after the backup');
  await evaluate(
    `vornData.status().then(({ records: [{ path }] }) => vornData.confirm({ kind: 'restore', path }))`,
  );
  const restored = await evaluate('vornData.restore({ mode: "overwrite", acknowledged: true })');
  expect(restored).toMatchObject({ restartRequired: true });
  act({ do: 'evaluate', call: 0, expression: 'vornData.restart()' });
  expect((await ended).code).toBe(0);

  const nextRecord = () => (runtimeRecord(root)?.pid === firstPid ? undefined : runtimeRecord(root));
  await expect.poll(nextRecord).toBeDefined();
  const { pid = 0, apiPid = 0 } = nextRecord() ?? {};
  onTestFinished(() => {
    if (existsSync(join(root, '.data/workbench.lock'))) process.kill(pid, 'SIGKILL');
  });
  const next = await takeSeat(handOf(root));
  await next.see('window');
  expect(await next.evaluate(accounts)).toEqual([]);
  expect(existsSync(join(root, '.data/later.txt'))).toBe(false);
  next.act({ do: 'chooseTray', label: '退出' });
  await expect.poll(() => existsSync(join(root, '.data/workbench.lock'))).toBe(false);
  expectNothingLeft(root, apiPid);
});
