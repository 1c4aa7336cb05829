// What the page and the desktop program say to each other about the user's backups.

/** The source of a backup that a start makes without being asked. */
export const automaticBackup = '启动自动备份';

export interface BackupSettings {
  /** Where backups are written. */
  directory: string;
  /** How many of them are kept. */
  retention: number;
}

/** One backup that can be restored. */
export interface BackupRecord {
  name: string;
  path: string;
  createdAt: string;
  bytes: number;
  /** What made it, in words for the user. */
  source: string;
  /** A folder with database and attachments alone, as the directory backup makes it. */
  legacy: boolean;
  /** Made before a restore; never cleared away by itself. */
  preRestore: boolean;
  /** Several computers may use one folder. Only this installation's own backups count, and are cleared away. */
  origin: 'own' | 'other' | 'unknown';
}

export interface DataSafetyStatus extends BackupSettings {
  /** The newest first. */
  records: BackupRecord[];
  busy: boolean;
  /** A restore has replaced the data, and nothing but a restart helps now. */
  restartRequired: boolean;
  /** No backup was made for 7 days. */
  overdue: boolean;
  /** The same, as it was when the program started. */
  overdueAtStartup: boolean;
  /** Of this installation's own. */
  lastSuccessfulAt: string | null;
  lastBackupError: string | null;
}

export interface BackupResult {
  name: string;
  path: string;
  directory: string;
  bytes: number;
  createdAt: string;
}

/** What every operation adds that stopped the services. */
export interface OperationEnd {
  elapsedMs: number;
  restartRequired: boolean;
}

/** What a package holds, before anybody has decided to restore it. */
export interface BackupInspection {
  file: string;
  name: string;
  createdAt: string;
  version: string;
  source: string;
  /** Whether this computer has data that the package would replace. */
  hasData: boolean;
}

/** Merging only adds the conversations that are not there. */
export type RestoreMode = 'overwrite' | 'merge';

/** How many records a merge left out, since their chats had been removed for good before the backup was made. */
export interface OmittedRecords {
  sales: number;
  requirements: number;
}

export interface RestoreResult {
  /** What was saved of the former data; null when there was none. */
  preRestore: BackupResult | null;
  createdAt: string;
  mode: RestoreMode;
  /** Of a merge. */
  omitted?: OmittedRecords;
}

export interface DataProgress {
  percent: number;
  message: string;
}

type BackupChoice = { kind: 'import' } | { kind: 'restore'; path: string };

type Failure = { error: string };
type Canceled = { canceled: true };

/** Failures come as answers with a text for the user, never as rejections. */
export interface DataOperations {
  status(): Promise<DataSafetyStatus | Failure>;
  saveSettings(input: BackupSettings): Promise<DataSafetyStatus | Failure>;
  chooseDirectory(): Promise<{ directory: string } | Canceled | Failure>;
  openDirectory(): Promise<{ ok: true } | Failure>;
  backup(): Promise<(BackupResult & OperationEnd) | Canceled | Failure>;
  exportData(): Promise<(BackupResult & OperationEnd) | Canceled | Failure>;
  importFile(): Promise<BackupInspection | Canceled | Failure>;
  /** Names what the next `restore` will bring back. */
  confirm(input: BackupChoice): Promise<{ createdAt: string; name: string } | Failure>;
  restore(input: {
    mode: RestoreMode;
    acknowledged: true;
  }): Promise<(RestoreResult & OperationEnd) | Failure>;
  restart(): Promise<{ ok: true } | Failure>;
}

/** `window.vornData`, which only the desktop program's page has. */
export interface DataBridge extends DataOperations {
  /** Gives the function that ends the subscription. */
  onProgress(listener: (progress: DataProgress) => void): () => void;
  /** Hears when the API server is stopped for an operation, and when it is back. */
  onServerRest(listener: (isResting: boolean) => void): () => void;
}

/** On which channel the page's bridge script asks the main process for each operation. */
export const dataChannels = {
  status: 'data:status',
  saveSettings: 'data:settings',
  chooseDirectory: 'data:directory',
  openDirectory: 'data:open',
  backup: 'data:backup',
  exportData: 'data:export',
  importFile: 'data:import-file',
  confirm: 'data:confirm',
  restore: 'data:restore',
  restart: 'data:restart',
} as const satisfies Record<keyof DataOperations, string>;

/** The event that carries `DataProgress`. */
export const dataProgressEvent = 'data:progress';

/** The event that tells whether the API server rests. */
export const serverRestEvent = 'data:server-rest';
