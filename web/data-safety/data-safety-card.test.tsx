import { QueryClientProvider } from '@tanstack/react-query';
import { afterEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { DataBridge, DataProgress, DataSafetyStatus } from '../../shared/data-safety/data-bridge.ts';
import { queryClient } from '../api/query-client.ts';
import { type Shell, ShellContext } from '../shell/shell-context.ts';
import { BackupReminder } from './backup-reminder.tsx';
import { DataSafetyCard } from './data-safety-card.tsx';

const record = {
  name: '2026-01-05-0907.zip',
  path: 'E:\\backup\\2026-01-05-0907.zip',
  createdAt: '2026-01-05T01:07:00.000Z',
  bytes: 3_145_728,
  source: '手动备份',
  legacy: false,
  preRestore: false,
  origin: 'own' as const,
};

const finished = { ...record, directory: 'E:\\backup', elapsedMs: 4210, restartRequired: false };

/** Card and reminder before a desktop program whose answers can be given; `tell` is its progress event. */
async function show(given: Partial<DataSafetyStatus> = {}, answers: Partial<DataBridge> = {}) {
  const status: DataSafetyStatus = {
    directory: 'E:\\backup',
    retention: 7,
    records: [record],
    busy: false,
    restartRequired: false,
    overdue: false,
    overdueAtStartup: false,
    lastSuccessfulAt: record.createdAt,
    lastBackupError: null,
    ...given,
  };
  const listeners = new Set<(progress: DataProgress) => void>();
  const bridge = {
    status: vi.fn(async () => ({ ...status })),
    saveSettings: vi.fn(async (input) => Object.assign(status, input)),
    chooseDirectory: vi.fn(async () => ({ canceled: true as const })),
    openDirectory: vi.fn(async () => ({ ok: true as const })),
    backup: vi.fn(async () => finished),
    exportData: vi.fn(async () => ({ canceled: true as const })),
    importFile: vi.fn(async () => ({ canceled: true as const })),
    confirm: vi.fn(async () => ({ createdAt: record.createdAt, name: record.name })),
    restore: vi.fn(async () => {
      status.restartRequired = true;
      const omitted = { sales: 2, requirements: 0 };
      return {
        preRestore: null,
        createdAt: '',
        mode: 'merge' as const,
        omitted,
        elapsedMs: 1,
        restartRequired: true,
      };
    }),
    restart: vi.fn(async () => ({ ok: true as const })),
    onProgress(listener: (progress: DataProgress) => void) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    ...answers,
  };
  window.vornData = bridge as DataBridge;
  await showCards();
  await expect.element(words('手动备份 · 3.00 MB')).toBeVisible();
  const tell = (progress: DataProgress) => {
    for (const listener of listeners) listener(progress);
  };
  return { bridge, tell };
}

const openSettings = vi.fn();

function showCards() {
  return render(
    <QueryClientProvider client={queryClient}>
      <ShellContext value={{ openSettings } as Partial<Shell> as Shell}>
        <BackupReminder />
        <DataSafetyCard />
      </ShellContext>
    </QueryClientProvider>,
  );
}

const words = (text: string) => page.getByText(text, { exact: false });
const button = (name: string) => page.getByRole('button', { name });

function enabledButtons(): (string | null)[] {
  const buttons = page.getByRole('button').elements() as HTMLButtonElement[];
  return buttons.filter(({ disabled }) => !disabled).map(({ textContent }) => textContent);
}

afterEach(() => {
  delete window.vornData;
  queryClient.clear();
});

test('a plain browser is told where backups are made', async () => {
  await showCards();
  await expect.element(words('请在桌面应用中执行备份、恢复与迁移')).toBeVisible();
  expect(page.getByRole('button').elements()).toEqual([]);
});

test('a backup shows how far it is and where it went', async () => {
  const answer = Promise.withResolvers<typeof finished>();
  const { tell } = await show({}, { backup: () => answer.promise });
  await button('立即备份').click();
  tell({ percent: 43, message: '正在打包文件' });
  await expect.element(words('正在打包文件 43%')).toBeVisible();
  expect(enabledButtons()).toEqual([]);
  answer.resolve(finished);
  await expect.element(words('已完成：2026-01-05-0907.zip · 3.00 MB · 4.2 秒')).toBeVisible();
  await expect.element(words('实际完整路径：E:\\backup\\2026-01-05-0907.zip')).toBeVisible();
  await button('导出全部数据').click();
  await expect.element(words('备份已取消，还没有生成新的备份')).toBeVisible();
  expect(words('已完成').elements()).toEqual([]);
});

test('an unsaved policy is saved before anything goes by it', async () => {
  const { bridge } = await show();
  await page.getByLabelText('保留最近几份').fill('10');
  await expect.element(words('备份策略有未保存修改')).toBeVisible();
  for (const name of ['立即备份', '打开目录']) await expect.element(button(name)).toBeDisabled();
  await button('选择目录').click();
  await expect.element(page.getByLabelText('备份目录')).toHaveValue('E:\\backup');
  await button('保存策略').click();
  await expect.element(button('立即备份')).toBeEnabled();
  expect(bridge.saveSettings).toHaveBeenCalledWith({ directory: 'E:\\backup', retention: 10 });
  expect(words('备份策略有未保存修改').elements()).toEqual([]);
});

test('a package can be merged into the data that is there, and then only a restart is left', async () => {
  const importFile = async () => ({ ...record, file: '', version: '0.1.18', hasData: true });
  const { bridge } = await show({}, { importFile });
  await button('从导出包导入').click();
  await page.getByLabelText('合并：只导入不存在的会话').click();
  await button('确认合并').click();
  await expect.element(words('恢复完成，请重启应用加载数据。')).toBeVisible();
  await expect.element(words('2 条销售记录未合并')).toBeVisible();
  expect(bridge.confirm).toHaveBeenCalledWith({ kind: 'import' });
  expect(bridge.restore).toHaveBeenCalledWith({ mode: 'merge', acknowledged: true });
  await expect.poll(enabledButtons).toEqual(['重启应用', '打开目录']);
});

test('a listed backup replaces everything, and a failure is told in the program’s words', async () => {
  const error = '磁盘空间不足';
  const { bridge } = await show({}, { restore: async () => ({ error }) });
  await button('从此备份恢复').click();
  expect(bridge.confirm).toHaveBeenCalledWith({ kind: 'restore', path: record.path });
  await expect.element(page.getByRole('dialog', { name: '确认恢复备份' })).toBeVisible();
  expect(page.getByRole('radio').elements()).toEqual([]);
  await button('确认覆盖并恢复').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent(error);
  await expect.element(button('立即备份')).toBeEnabled();
});

test.each([
  [{ overdue: true, overdueAtStartup: true }, '超过 7 天没有成功备份'],
  [
    { overdueAtStartup: true, records: [{ ...record, path: 'newer', source: '启动自动备份' }, record] },
    '启动时发现备份超过 7 天',
  ],
])('with %j the user is reminded until closing it', async (given, text) => {
  await show(given);
  await expect.element(words(text)).toBeVisible();
  await button('前往备份').click();
  expect(openSettings).toHaveBeenCalledWith('diagnostics', 'backup');
  await button('关闭备份提醒').click();
  expect(words(text).elements()).toEqual([]);
});

test('who has just made the first backup is not told that the start made it', async () => {
  await show({ overdueAtStartup: true });
  expect(button('前往备份').elements()).toEqual([]);
});
