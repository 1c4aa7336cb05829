import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { expect } from 'vitest';
import { acquireInstanceLock } from '../../tools/runtime/instance-lock.ts';
import { newDataRoot } from '../builders/api-process.ts';
import { buildDataRoot } from '../builders/data-root.ts';
import { accounts, expectNothingLeft, openDesktop, startDesktopCopy, test } from '../builders/desktop.ts';
import { serve } from '../builders/loopback-server.ts';

const shellLog = (root: string) => readFileSync(join(root, '.data/logs/shell.log'), 'utf8');
const attention = 'document.visibilityState + (document.hasFocus() ? " focused" : "")';

/** The API server's process, as soon as there is one. */
async function apiProcess(root: string): Promise<number> {
  const started = () => /started desktop-api pid=(\d+)/.exec(shellLog(root));
  await expect.poll(started).not.toBeNull();
  return Number(started()?.[1]);
}

test('the window shows the client and keeps to it, hides in the tray, and tells when the server is gone', async () => {
  const WEB_PORT = new URL(await serve(createServer())).port;
  const { root, ended, see, unseen, act, answer, evaluate } = await openDesktop({ WEB_PORT });
  expect(await see('window')).toMatchObject({ visible: true });
  await expect.poll(() => evaluate(attention)).toBe('visible focused');
  expect(await evaluate(accounts)).toEqual([]);
  const address = String(await evaluate('location.href'));
  const { port } = new URL(address);
  expect(shellLog(root)).toContain(`webPort=${port} requested=${WEB_PORT} occupied; using next port`);

  // What the user copied is for the client alone, not for frames or other pages.
  writeFileSync(join(root, '报价.txt'), '¥12');
  act({ do: 'copyFiles', paths: [join(root, '报价.txt'), root] });
  expect(await evaluate('vornClipboard.hasFiles()')).toBe(true);
  const read = `vornClipboard.readFiles().then(({ files: [file], errors }) =>
    [file?.name, file && new TextDecoder().decode(file.bytes), ...errors])`;
  expect(await evaluate(read)).toEqual(['报价.txt', '¥12', '暂不支持文件夹，请把里面的文件拖进来']);
  await evaluate(`new Promise((resolve) => {
    const frame = document.createElement('iframe');
    Object.assign(frame, { src: '/quendral/manifest.webmanifest', onload: resolve });
    document.body.append(frame);
  }).then(() => {})`);
  const fromFrame = (channel: string) =>
    `frames[0].fetch('${address}~desktop/${channel}', { method: 'POST', body: 'null' }).then((answer) => answer.json())`;
  expect(await evaluate(fromFrame('clipboard:has-files'))).toBe(false);
  expect(await evaluate(fromFrame('data:status'))).toEqual({ error: '拒绝访问' });
  await evaluate('location.assign("/")');
  await expect.poll(() => evaluate('location.pathname')).toBe('/');
  expect(await evaluate('vornClipboard.hasFiles()')).toBe(false);
  expect(await evaluate(read)).toEqual([null, null, '拒绝访问剪贴板文件']);
  await evaluate('history.back()');
  await expect.poll(() => evaluate('location.href')).toBe(address);

  for (const link of ['https://a.invalid/x', 'mailto:a@b.invalid', 'file:///etc', 'http://b.invalid/'])
    await evaluate(`void open('${link}')`);
  await evaluate('void (location.href = "http://localhost:1/")');
  expect([(await see('browser')).url, (await see('browser')).url]).toEqual([
    'https://a.invalid/x',
    'http://b.invalid/',
  ]);
  expect(unseen('browser')).toEqual([]);
  expect(await evaluate('location.href')).toBe(address);

  act({ do: 'closeWindow' });
  expect(await see('balloon')).toMatchObject({ title: 'Quorvel', text: '已最小化到托盘，消息仍会接收' });
  expect(await see('window')).toMatchObject({ visible: false });
  await expect.poll(() => evaluate(attention)).toBe('hidden');
  const second = await startDesktopCopy(root);
  expect(await second.ended).toEqual({ code: 0, output: '' });
  expect(await see('window')).toMatchObject({ visible: true });
  await expect.poll(() => evaluate(attention)).toBe('visible focused');
  act({ do: 'closeWindow' });
  expect(await see('window')).toMatchObject({ visible: false });
  expect(unseen('balloon')).toEqual([]);

  const apiPid = await apiProcess(root);
  process.kill(apiPid, 'SIGKILL');
  expect(await answer(true)).toEqual(['服务已停止', '请退出Quorvel后重新打开。数据仍保存在原 .data 目录。']);
  expect((await ended).code).toBe(0);
  expectNothingLeft(root, apiPid);
});

test('a quit in the middle of the start leaves nothing running, and a failed start says where to look', async () => {
  const early = await openDesktop();
  await early.see('tray');
  early.act({ do: 'chooseTray', label: '退出' });
  expect(await early.ended).toEqual({ code: 0, output: '' });
  expect(existsSync(join(early.root, '.data/workbench.lock'))).toBe(false);

  const late = await openDesktop();
  const latePid = await apiProcess(late.root);
  late.act({ do: 'endSession' });
  expect(await late.ended).toEqual({ code: 0, output: '' });
  expectNothingLeft(late.root, latePid);
  expect([...early.unseen('dialog'), ...late.unseen('dialog')]).toEqual([]);

  const failed = await openDesktop();
  const failedPid = await apiProcess(failed.root);
  process.kill(failedPid, 'SIGKILL');
  expect((await failed.answer(true))[0]).toBe('服务已停止');
  expect(await failed.answer(true)).toEqual([
    'Quorvel启动失败',
    'API 启动失败，请查看 .data/logs/desktop-api.log',
  ]);
  await failed.ended;
  expectNothingLeft(failed.root, failedPid);

  const damaged = await openDesktop({}, buildDataRoot({ '.data/whatsapp/pgdata/PG_VERSION': '19' }));
  const advice = expect.stringMatching(/^数据库无法打开。.*从备份恢复。$/);
  const texts = [await damaged.answer(true), await damaged.answer(true)];
  expect(texts.map(([title, text]) => [title, ...text.split('\n')])).toEqual([
    ['服务已停止', '请退出Quorvel后重新打开。数据仍保存在原 .data 目录。', advice],
    ['Quorvel启动失败', 'API 启动失败，请查看 .data/logs/desktop-api.log', advice],
  ]);
  await damaged.ended;

  const taken = newDataRoot();
  await acquireInstanceLock({ VORN_DATA_ROOT: taken });
  const refused = await openDesktop({}, taken);
  expect(await refused.answer(true)).toEqual([
    'Quorvel启动失败',
    `已在运行（进程 ${process.pid}）。请先关闭原开发服务，再打开桌面版。`,
  ]);
  expect((await refused.ended).code).toBe(0);
  // Other failures send the user there.
  expect(shellLog(taken)).toMatch(/startup failed.* reason=已在运行/);
});

test('the window stands where it was; unsaved changes are asked about, but never hold a quit back', async () => {
  const place = { bounds: { x: 40, y: 50, width: 1100, height: 800 }, maximized: false };
  const state = { later: 1, trayHintShown: true, ...place };
  const root = buildDataRoot({ '.data/desktop/window.json': JSON.stringify(state) });
  const { ended, see, unseen, answer, act, evaluate } = await openDesktop({}, root);
  await see('window');
  expect(await evaluate('[screenX, screenY, outerWidth, outerHeight]')).toEqual([40, 50, 1100, 800]);
  act({ do: 'closeWindow' });
  await see('window');
  act({ do: 'clickTray' });
  await see('window');
  expect(unseen('balloon')).toEqual([]);

  await evaluate('void addEventListener("beforeunload", (event) => event.preventDefault())');
  act({ do: 'chooseTray', label: '打开连接诊断' });
  expect((await answer(false))[0]).toBe('当前资料有未保存修改。离开前请先保存；确定放弃修改并离开吗？');
  expect(await evaluate('location.search')).toBe('');
  act({ do: 'chooseTray', label: '打开连接诊断' });
  await answer(true);
  await expect
    .poll(() => evaluate('location.search + location.hash'))
    .toBe('?view=diagnostics#service-details');

  await evaluate('void addEventListener("beforeunload", (event) => event.preventDefault())');
  const apiPid = await apiProcess(root);
  await (await startDesktopCopy(root, {}, '--quit-for-uninstall')).ended;
  expect(await ended).toEqual({ code: 0, output: '' });
  expectNothingLeft(root, apiPid);
  expect(JSON.parse(readFileSync(join(root, '.data/desktop/window.json'), 'utf8'))).toEqual(state);

  const unused = newDataRoot();
  expect(await (await startDesktopCopy(unused, {}, '--quit-for-uninstall')).ended).toEqual({
    code: 0,
    output: '',
  });
  expect(existsSync(join(unused, '.data'))).toBe(false);
});
