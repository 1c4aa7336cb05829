/** Where the running installation keeps its data, and how it is reached. Nothing about customers. */
export interface RuntimeInformation {
  version: string;
  apiPort: number;
  requestedApiPort: number;
  /** Absent when no shell serves the page. */
  webPort?: number;
  requestedWebPort?: number;
  proxy: string;
  storage: { database: string; media: string; avatars: string; imports: string };
  logDirectory: string;
  canOpenLogs: boolean;
  backups: DirectoryBackup[];
  backupStatus: string;
}

export interface DirectoryBackup {
  name: string;
  createdAt: string;
  bytes: string;
}
