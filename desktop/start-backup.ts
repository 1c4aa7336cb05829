import type { DataSafety } from '../tools/data-safety/data-safety.ts';
import { hasDatabase } from '../tools/data-safety/package-contents.ts';
import type { ShellLog } from './shell-log.ts';

const DAY_MS = 24 * 60 * 60 * 1000;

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
    // A new user has nothing to back up yet, and must not be greeted with a failure.
    if (status.busy || age <= DAY_MS || !(await hasDatabase(dataRoot, environment))) return;
    await dataSafety.snapshot(status.directory, { source: '启动自动备份' });
    await dataSafety.prune(status);
  } catch (error) {
    const code = error instanceof Error && 'code' in error ? error.code : 'BACKUP_ERROR';
    log(`automatic backup failed code=${code}`);
  }
}
