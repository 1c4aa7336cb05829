import { rm } from 'node:fs/promises';
import { basename, join, resolve } from 'node:path';
import type {
  BackupInspection,
  BackupResult,
  BackupSettings,
  DataSafetyStatus,
  OperationEnd,
  RestoreMode,
  RestoreResult,
} from '../../shared/data-safety/data-bridge.ts';
import { refuseWhileRunning } from '../runtime/instance-lock.ts';
import { BackupRefusal, backupError } from './backup-error.ts';
import { BackupList, surplusPackages } from './backup-list.ts';
import { BackupSettingsFile } from './backup-settings.ts';
import type { DatabaseJob, DataContext } from './data-context.ts';
import { isSwapUnsettled, type SwapStep, settleSwap } from './directory-swap.ts';
import { findLeftovers, removeLeftovers } from './leftovers.ts';
import { hasDatabase } from './package-contents.ts';
import { restoreBackup } from './restore.ts';
import { prepareRestore } from './restore-source.ts';
import { type SnapshotOptions, writeSnapshot } from './snapshot.ts';
import { clearAway, workPrefixes } from './work-folders.ts';

const OVERDUE_MS = 7 * 24 * 60 * 60 * 1000;

export interface DataSafetyOptions {
  dataRoot: string;
  /** Where backups go until the user has chosen a folder. */
  defaultDirectory?: string;
  /** That of the services, which wins over the data root's `.env`. */
  environment?: NodeJS.ProcessEnv;
  version?: string;
  /** Stops what uses the data root, and starts it again. */
  pause?: () => Promise<void>;
  resume?: () => Promise<void>;
  /** Without it databases are copied unchecked. */
  database?: DatabaseJob;
  progress?: DataContext['progress'];
  log?: DataContext['log'];
  now?: () => Date;
  /** Called on the way of a restore; a test fails there. */
  fault?: (step: SwapStep) => Promise<void>;
}

/** Backs a data root up and restores it, one operation at a time and never while the services use it. */
export class DataSafety {
  readonly #context: DataContext;
  readonly #options: DataSafetyOptions;
  readonly #settings: BackupSettingsFile;
  readonly #backups: BackupList;
  #busy = false;
  #restartRequired = false;
  #lastBackupError: string | null = null;
  #overdueAtStartup: boolean | undefined;

  constructor(options: DataSafetyOptions) {
    const dataRoot = resolve(options.dataRoot);
    this.#options = options;
    const defaultDirectory = options.defaultDirectory ?? join(dataRoot, 'backup');
    this.#settings = new BackupSettingsFile(dataRoot, defaultDirectory);
    this.#backups = new BackupList(dataRoot, defaultDirectory);
    this.#context = {
      dataRoot,
      environment: options.environment ?? {},
      version: options.version ?? '0.1.0',
      database: options.database,
      progress: options.progress ?? (() => {}),
      log: options.log ?? (() => {}),
      now: options.now ?? (() => new Date()),
    };
  }

  get busy(): boolean {
    return this.#busy;
  }

  /** A restore has replaced the data, or could not be undone: only a new start goes on from here. */
  get restartRequired(): boolean {
    return this.#restartRequired;
  }

  settings(): Promise<BackupSettings> {
    return this.#settings.read();
  }

  async saveSettings(input: unknown): Promise<DataSafetyStatus> {
    if (this.#busy) throw new BackupRefusal('正在执行数据操作');
    await this.#settings.write(input);
    return this.status();
  }

  async status(): Promise<DataSafetyStatus> {
    const settings = await this.#settings.read();
    const { dataRoot, now } = this.#context;
    const records = await this.#backups.read([settings.directory, join(dataRoot, 'backup')], now());
    const lastSuccessfulAt = records.find(({ origin }) => origin === 'own')?.createdAt ?? null;
    const overdue = Date.parse(lastSuccessfulAt ?? '1970') < now().getTime() - OVERDUE_MS;
    this.#overdueAtStartup ??= overdue;
    return {
      ...settings,
      records,
      busy: this.#busy,
      restartRequired: this.#restartRequired,
      overdueAtStartup: this.#overdueAtStartup,
      overdue,
      lastSuccessfulAt,
      lastBackupError: this.#lastBackupError,
    };
  }

  /** Writes one package. The caller makes sure that nothing writes to the data root meanwhile. */
  async snapshot(directory: string, options?: SnapshotOptions): Promise<BackupResult> {
    return this.#noteOutcome(writeSnapshot(this.#context, directory, options));
  }

  /** Makes a backup: in the user's folder, from which old ones are then removed, or in one chosen for this time. */
  async create(options: { directory?: string; source?: string } = {}): Promise<BackupResult & OperationEnd> {
    return this.#exclusive(async () => {
      const { directory, ...label } = options;
      if (directory !== undefined) return this.snapshot(directory, label);
      const settings = await this.#settings.read();
      const result = await this.snapshot(settings.directory, label);
      await this.#noteOutcome(this.prune(settings, result));
      return result;
    });
  }

  /**
   * Removes this installation's oldest packages from the user's folder, after a new one. By the time of that one: a
   * computer with two systems may start hours ahead, and put its clock right while the backup is made.
   */
  async prune(settings: BackupSettings, { createdAt }: Pick<BackupResult, 'createdAt'>): Promise<void> {
    const records = await this.#backups.read([settings.directory], new Date(createdAt));
    for (const { path } of surplusPackages(records, settings)) {
      await rm(path);
      await rm(`${path}.json`).catch(() => {});
    }
  }

  /** Unpacks and checks a package without touching the live data. */
  async inspect(file: string): Promise<BackupInspection> {
    if (this.#busy || this.#restartRequired) throw new BackupRefusal('正在执行数据操作或等待重启');
    this.#busy = true;
    try {
      const { dataRoot, environment } = this.#context;
      const { stage, origin } = await prepareRestore(this.#context, file);
      await clearAway(this.#context, stage, workPrefixes.stage);
      const { appVersion: version, createdAt, source } = origin;
      const hasData = await hasDatabase(dataRoot, environment);
      return { file, name: basename(file), createdAt, version, source, hasData };
    } finally {
      this.#busy = false;
    }
  }

  /** Restores a package or a directory backup, after a backup of what is there now. */
  async restore(path: string, mode: RestoreMode = 'overwrite'): Promise<RestoreResult & OperationEnd> {
    if (mode !== 'overwrite' && mode !== 'merge') throw new BackupRefusal('请选择覆盖或合并');
    return this.#exclusive(async () => {
      try {
        const { directory } = await this.#settings.read();
        const result = await restoreBackup(this.#context, path, mode, {
          saveCurrentData: (options) => this.snapshot(directory, options),
          reach: async (step) => this.#options.fault?.(step),
        });
        this.#restartRequired = true;
        this.#lastBackupError = null;
        return result;
      } catch (error) {
        // Neither the old data nor the new is in place: the services would begin with an empty database.
        this.#restartRequired = await isSwapUnsettled(this.#context.dataRoot).catch(() => true);
        if (this.#restartRequired) this.#lastBackupError = backupError(error);
        throw error;
      } finally {
        await removeLeftovers(this.#context, await findLeftovers(this.#context.dataRoot).catch(() => []));
      }
    });
  }

  /**
   * For the program's start, before anything uses the data root: settles a restore that was interrupted. Fails while
   * another process works there.
   */
  async recover(): Promise<void> {
    const { dataRoot } = this.#context;
    const isUnsettled = await isSwapUnsettled(dataRoot);
    const leftovers = await findLeftovers(dataRoot);
    if (!isUnsettled && leftovers.length === 0) return;
    // In the middle of a swap the lock lies with the old data.
    const old = leftovers.filter((name) => name.startsWith(workPrefixes.old));
    try {
      for (const folder of ['', ...old]) await refuseWhileRunning({ VORN_DATA_ROOT: join(dataRoot, folder) });
    } catch (error) {
      if (isUnsettled) throw error;
      return;
    }
    await settleSwap(this.#context).catch((error: unknown) => {
      // New data that is in place needs no clean-up to be used. The next start tries again.
      if (isUnsettled) throw error;
    });
    // Large folders take long to remove, and the user waits for the start.
    void removeLeftovers(this.#context, await findLeftovers(dataRoot));
  }

  async #exclusive<Result extends object>(job: () => Promise<Result>): Promise<Result & OperationEnd> {
    if (this.#restartRequired) throw new BackupRefusal('请先重启应用');
    if (this.#busy) throw new BackupRefusal('正在执行其他数据操作');
    const { progress } = this.#context;
    const start = performance.now();
    this.#busy = true;
    try {
      await this.#options.pause?.();
      const result = await job();
      progress(100, this.#restartRequired ? '恢复完成，请重启应用' : '备份完成');
      const elapsedMs = Math.round(performance.now() - start);
      return { ...result, elapsedMs, restartRequired: this.#restartRequired };
    } catch (error) {
      progress(0, backupError(error));
      throw error;
    } finally {
      this.#busy = false;
      if (!this.#restartRequired) await this.#options.resume?.();
    }
  }

  async #noteOutcome<Result>(work: Promise<Result>): Promise<Result> {
    try {
      const result = await work;
      this.#lastBackupError = null;
      return result;
    } catch (error) {
      this.#lastBackupError = backupError(error);
      this.#context.progress(0, this.#lastBackupError);
      throw error;
    }
  }
}
