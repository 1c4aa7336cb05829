import { type FileHandle, open, stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { runWindowsScript } from '../tools/runtime/windows-programs.ts';
import { clipboardChannels } from './page-bridges.ts';
import type { BridgeSender, CopiedFiles, DesktopWindow } from './platform/platform.ts';

const MAX_FILES = 6;
const MAX_BYTES = 25 * 1024 * 1024;
const CLIPBOARD_LIMIT_MS = 8000;

interface ClipboardFiles {
  /** In the order of the clipboard. */
  files: { name: string; bytes: Uint8Array; lastModified: number }[];
  /** Texts for the user. */
  errors: string[];
}

/** Lets the client read files that the user copied elsewhere. No other page gets to see them. */
export function installClipboardFiles(
  window: DesktopWindow,
  clipboard: CopiedFiles,
  isClientOpen: () => boolean,
): void {
  let isReading = false;

  async function readFiles(): Promise<ClipboardFiles> {
    if (isReading) return refusal('正在读取剪贴板文件，请稍候');
    isReading = true;
    try {
      return await readClipboardFiles((await hasFiles()) ? await clipboard.paths() : []);
    } catch {
      return refusal('读取剪贴板文件失败，请重新复制文件后重试');
    } finally {
      isReading = false;
    }
  }

  const hasFiles = () => clipboard.hasFiles().catch(() => false);
  const isClient = (sender: BridgeSender) => sender.isMainPage && isClientOpen();
  window.bridge.answerNow(clipboardChannels.hasFiles, async (sender) => isClient(sender) && hasFiles());
  window.bridge.answer(clipboardChannels.readFiles, async (sender) =>
    isClient(sender) ? readFiles() : refusal('拒绝访问剪贴板文件'),
  );
}

function refusal(text: string): ClipboardFiles {
  return { files: [], errors: [text] };
}

export async function readClipboardFiles(paths: readonly string[]): Promise<ClipboardFiles> {
  const files: ClipboardFiles['files'] = [];
  const errors = new Set<string>();
  for (const path of paths) {
    if (files.length === MAX_FILES) {
      errors.add('最多添加 6 个附件，请先移除后再添加');
      break;
    }
    const name = basename(path);
    const file = await readCopiedFile(path).catch(() => '文件读取失败，请确认文件仍存在且可读取');
    if (typeof file !== 'string') files.push({ name, ...file });
    else errors.add(file === folderText ? file : `${name}：${file}`);
  }
  return { files, errors: [...errors] };
}

const folderText = '暂不支持文件夹，请把里面的文件拖进来';

/** Gives the reason when the file cannot be sent. */
async function readCopiedFile(path: string): Promise<{ bytes: Uint8Array; lastModified: number } | string> {
  // A pipe would hold whoever opens it, so it is looked at before.
  const obstacle = obstacleOf(await stat(path));
  if (obstacle) return obstacle;
  const file = await open(path);
  try {
    const opened = await file.stat();
    return obstacleOf(opened) ?? { bytes: await readWhole(file, opened.size), lastModified: opened.mtimeMs };
  } finally {
    await file.close();
  }
}

function obstacleOf(file: { isDirectory(): boolean; isFile(): boolean; size: number }): string | undefined {
  if (file.isDirectory()) return folderText;
  if (!file.isFile()) return '不是可发送的文件';
  if (file.size > MAX_BYTES) return '文件超过 25 MB';
  return file.size === 0 ? '文件为空，无法发送' : undefined;
}

async function readWhole(file: FileHandle, size: number): Promise<Uint8Array> {
  const bytes = new Uint8Array(size);
  for (let filled = 0; filled < size; ) {
    const { bytesRead } = await file.read(bytes, filled, size - filled, filled);
    if (bytesRead === 0) throw new Error('The file has become shorter');
    filled += bytesRead;
  }
  return bytes;
}

// With -InputObject a single path stays a list; through a pipe it would be printed as plain text.
const clipboardScript = `[Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false; Add-Type -AssemblyName System.Windows.Forms;
$paths = [string[]]@([System.Windows.Forms.Clipboard]::GetFileDropList()); ConvertTo-Json -Compress -InputObject $paths`;

/** Asks Windows for the files that were copied. No page has a say in their paths. */
export async function windowsClipboardPaths(): Promise<string[]> {
  const output = await runWindowsScript(clipboardScript, CLIPBOARD_LIMIT_MS);
  const paths: unknown = JSON.parse(output.replace(/^\uFEFF/, '').trim() || '[]');
  return Array.isArray(paths) ? paths.filter((path) => typeof path === 'string') : [];
}
