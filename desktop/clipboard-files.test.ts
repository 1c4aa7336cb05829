import { mkdirSync, truncateSync, writeFileSync } from 'node:fs';
import { devNull } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { newDataRoot } from '../test/builders/api-process.ts';
import { installClipboardFiles, readClipboardFiles, windowsClipboardPaths } from './clipboard-files.ts';
import { clipboardChannels } from './page-bridges.ts';
import type { CopiedFiles, DesktopWindow, PageBridge } from './platform/platform.ts';

/** Files in folders of their own, so that their names may be alike. */
function copy(...files: [name: string, content: string][]): string[] {
  const root = newDataRoot();
  return files.map(([name, content], index) => {
    const path = join(root, String(index), name);
    mkdirSync(dirname(path));
    writeFileSync(path, content);
    return path;
  });
}

test('takes six files with their content, and names what it leaves out', async () => {
  const paths = copy(['a.txt', ''], ['a.txt', ''], ['b.txt', '报价'], ['big.mp4', 'x']);
  const [empty = '', , , big = ''] = paths;
  truncateSync(big, 25 * 1024 * 1024 + 1);
  const { files, errors } = await readClipboardFiles([...paths, dirname(empty), devNull, `${empty}x`]);
  expect(files).toEqual([
    { name: 'b.txt', bytes: new TextEncoder().encode('报价'), lastModified: expect.any(Number) },
  ]);
  expect(errors).toEqual([
    'a.txt：文件为空，无法发送',
    'big.mp4：文件超过 25 MB',
    '暂不支持文件夹，请把里面的文件拖进来',
    `${basename(devNull)}：不是可发送的文件`,
    'a.txtx：文件读取失败，请确认文件仍存在且可读取',
  ]);

  const many = copy(...Array.from({ length: 8 }, (_, index): [string, string] => [`${index}.txt`, 'x']));
  const taken = await readClipboardFiles(many);
  expect(taken.files.map((file) => file.name)).toEqual([
    '0.txt',
    '1.txt',
    '2.txt',
    '3.txt',
    '4.txt',
    '5.txt',
  ]);
  expect(taken.errors).toEqual(['最多添加 6 个附件，请先移除后再添加']);
});

test('one read at a time, and a failure leaves the next one free', async () => {
  const answers = new Map<string, Parameters<PageBridge['answer']>[1]>();
  const answer: PageBridge['answer'] = (channel, handler) => answers.set(channel, handler);
  const window = {
    bridge: { answer, answerNow: answer, emit() {} },
  } as Partial<DesktopWindow> as DesktopWindow;
  const clipboard: CopiedFiles = { hasFiles: async () => true, paths: vi.fn() };
  installClipboardFiles(window, clipboard, () => true);
  const read = () => answers.get(clipboardChannels.readFiles)?.({ isMainPage: true }, undefined);

  vi.mocked(clipboard.paths).mockRejectedValueOnce(new Error('timed out')).mockResolvedValue([]);
  expect(await Promise.all([read(), read()])).toEqual([
    { files: [], errors: ['读取剪贴板文件失败，请重新复制文件后重试'] },
    { files: [], errors: ['正在读取剪贴板文件，请稍候'] },
  ]);
  expect(await read()).toEqual({ files: [], errors: [] });
});

test.skipIf(process.platform === 'win32')('reads what the script shell of Windows prints', async () => {
  const system = newDataRoot();
  vi.stubEnv('SystemRoot', system);
  const shell = join(system, 'System32/WindowsPowerShell/v1.0/powershell.exe');
  mkdirSync(dirname(shell), { recursive: true });
  const print = (output: string) => writeFileSync(shell, `#!/bin/sh\n${output}\n`, { mode: 0o700 });
  for (const [output, paths] of [
    [`printf '\\357\\273\\277["C:\\\\\\\\报价.pdf", null]\\r\\n'`, ['C:\\报价.pdf']],
    ['echo', []],
    [`echo '"C:"'`, []],
  ] as const) {
    print(output);
    expect(await windowsClipboardPaths()).toEqual(paths);
  }
  print('exit 1');
  await expect(windowsClipboardPaths()).rejects.toThrow();
  vi.unstubAllEnvs();
});
