import { mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import {
  automaticBackup,
  type DataOperations,
  type DataProgress,
  dataChannels,
  dataProgressEvent,
  type RestoreMode,
  serverRestEvent,
} from '../shared/data-safety/data-bridge.ts';
import { BackupRefusal, backupError } from '../tools/data-safety/backup-error.ts';
import { DataSafety, type DataSafetyOptions } from '../tools/data-safety/data-safety.ts';
import { hasDatabase } from '../tools/data-safety/package-contents.ts';
import { applicationRoot } from '../tools/runtime/roots.ts';
import { USER_DATA_FOLDER } from './data-root.ts';
import { databaseJob } from './database-job.ts';
import type { DesktopApp, DesktopPlatform, DesktopWindow } from './platform/platform.ts';
import type { ShellLog } from './shell-log.ts';

const DAY_MS = 24 * 60 * 60 * 1000;

interface DataHostNeeds {
  platform: Pick<DesktopPlatform, 'app' | 'dialogs' | 'openFolder'>;
  /** Its page asks for the operations. */
  window: Pick<DesktopWindow, 'bridge'>;
  dataRoot: string;
  /** That of the services, as it is before they first start. */
  environment: NodeJS.ProcessEnv;
  /** Stops the services for a data operation, and starts them again. */
  pause: () => Promise<void>;
  resume: () => Promise<void>;
  /** Hears of every step, as the page does. */
  onProgress: (progress: DataProgress) => void;
  log: ShellLog;
}

/** Lets the page back up and restore the data root. Every failure reaches it as an answer with a text for the user. */
export async function createDataHost(needs: DataHostNeeds): Promise<DataSafety> {
  const { platform, window, dataRoot, environment, pause, resume, log } = needs;
  const safety = await openDataSafety(platform.app.scriptProcess, {
    dataRoot,
    defaultDirectory: join(platform.app.appDataFolder, USER_DATA_FOLDER, 'backup'),
    environment,
    async pause() {
      window.bridge.emit(serverRestEvent, true);
      await pause();
    },
    resume: () => resume().finally(() => window.bridge.emit(serverRestEvent, false)),
    progress: (percent, message) => {
      window.bridge.emit(dataProgressEvent, { percent, message } satisfies DataProgress);
      needs.onProgress({ percent, message });
    },
    log,
  });
  const operations = dataOperations(safety, platform);
  for (const [name, channel] of Object.entries(dataChannels)) {
    const operation = operations[name as keyof DataOperations];
    window.bridge.answer(channel, async (sender, input) => {
      if (!sender.isMainPage) return { error: '拒绝访问' };
      try {
        return await operation(input);
      } catch (error) {
        const code = error instanceof Error && 'code' in error ? error.code : 'DATA_ERROR';
        log(`data operation failed action=${channel.replace('data:', '')} code=${code}`);
        return { error: backupError(error) };
      }
    });
  }
  return safety;
}

/** The backups of this program's version, each checked in a process of its own. */
export async function openDataSafety(
  scriptProcess: DesktopApp['scriptProcess'],
  options: DataSafetyOptions & { defaultDirectory: string; environment: NodeJS.ProcessEnv },
): Promise<DataSafety> {
  await mkdir(options.defaultDirectory, { recursive: true });
  return new DataSafety({
    ...options,
    version: JSON.parse(await readFile(join(applicationRoot, 'package.json'), 'utf8')).version,
    database: databaseJob(scriptProcess(options.environment)),
  });
}

/** How the automatic backup goes, for whoever waits for the start. A failed one no longer holds it up. */
export function startDelay({ percent, message }: DataProgress): string | undefined {
  return percent === 0 ? undefined : `自动备份：${message} ${percent}%`;
}

/** The automatic backup, made while no API server uses the database. The program starts without it if need be. */
export async function backUpWhenDue(needs: {
  dataSafety: DataSafety;
  dataRoot: string;
  environment: NodeJS.ProcessEnv;
  log: ShellLog;
}): Promise<void> {
  const { dataSafety, dataRoot, environment, log } = needs;
  try {
    const status = await dataSafety.status();
    const age = Date.now() - Date.parse(status.lastSuccessfulAt ?? '1970');
    // One of tomorrow, made while the clock was wrong, must not stand for those of all days until then.
    const isRecent = age >= 0 && age <= DAY_MS;
    // A new user has nothing to back up yet, and must not be greeted with a failure.
    if (status.busy || isRecent || !(await hasDatabase(dataRoot, environment))) return;
    const made = await dataSafety.snapshot(status.directory, { source: automaticBackup });
    await dataSafety.prune(status, made);
  } catch (error) {
    const code = error instanceof Error && 'code' in error ? error.code : 'BACKUP_ERROR';
    log(`automatic backup failed code=${code}`);
  }
}

/** What a page sends is still to be checked. A failure may be thrown here: it becomes an answer later. */
type Operations = {
  [Name in keyof DataOperations]: (input: unknown) => ReturnType<DataOperations[Name]>;
};

const choiceSchema = z.object({ kind: z.string(), path: z.string().optional() });
const restoreSchema = z.object({ acknowledged: z.literal(true), mode: z.string() });

function dataOperations(safety: DataSafety, platform: DataHostNeeds['platform']): Operations {
  const { app, dialogs, openFolder } = platform;
  /** The package that the user chose last. */
  let imported: { path: string; createdAt: string; name: string } | undefined;
  /** What the user has agreed to restore. Good for one attempt. */
  let confirmed: typeof imported;

  return {
    status: () => safety.status(),
    saveSettings: (input) => safety.saveSettings(input),
    async chooseDirectory() {
      const directory = await dialogs.chooseFolder({ title: '选择备份目录' });
      return directory === null ? { canceled: true } : { directory };
    },
    async openDirectory() {
      const { directory } = await safety.settings();
      await openFolder(directory).catch(() => {
        throw new BackupRefusal('无法打开目录：请确认磁盘已连接且目录存在');
      });
      return { ok: true };
    },
    backup: () => safety.create(),
    async exportData() {
      const directory = await dialogs.chooseFolder({ title: '选择全部数据导出目录' });
      return directory === null ? { canceled: true } : safety.create({ directory, source: '全部数据导出' });
    },
    async importFile() {
      if (safety.busy) throw new BackupRefusal('正在执行其他数据操作');
      const path = await dialogs.chooseFile({
        title: '选择数据导出包',
        filterName: '数据备份',
        extensions: ['zip', 'qzpkg'],
      });
      if (path === null) return { canceled: true };
      const inspection = await safety.inspect(path);
      imported = { path, createdAt: inspection.createdAt, name: inspection.name };
      confirmed = undefined;
      return inspection;
    },
    async confirm(input) {
      const { kind, path } = choiceSchema.parse(input);
      if (kind === 'import') {
        if (!imported) throw new BackupRefusal('请先选择数据包');
        confirmed = imported;
      } else {
        // Paths come from the list, never from the page.
        const { records } = await safety.status();
        const record = records.find((candidate) => candidate.path === path);
        if (!record) throw new BackupRefusal('该备份不存在，请刷新列表');
        confirmed = record;
      }
      return { createdAt: confirmed.createdAt, name: confirmed.name };
    },
    async restore(input) {
      const { data: order } = restoreSchema.safeParse(input);
      if (!confirmed || !order) throw new BackupRefusal('请先确认要恢复的备份');
      const { path } = confirmed;
      confirmed = undefined;
      const result = await safety.restore(path, order.mode as RestoreMode);
      imported = undefined;
      return result;
    },
    async restart() {
      if (!safety.restartRequired || safety.busy) throw new BackupRefusal('当前无需重启');
      app.relaunchAfterExit();
      app.quit();
      return { ok: true };
    },
  };
}
