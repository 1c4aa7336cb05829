import { join } from 'node:path';
import { BackupRefusal } from '../../tools/data-safety/backup-error.ts';
import { readEnvFile } from '../../tools/files/env-file.ts';

/** Fails when the server would not start with the settings of a copied data root: nobody could mend them any more. */
export async function checkSettings(root: string): Promise<object> {
  // The program gives these to the server itself, whatever the file says.
  const { HOST, PORT, API_PORT, WEB_PORT, WEB_ORIGIN, ...settings } = readEnvFile(join(root, '.env'));
  // As it is loaded, it reads the live data root's settings, which are of no use to the other jobs.
  const { loadConfig } = await import('../../server/config.ts');
  try {
    loadConfig(settings);
  } catch (error) {
    // Its messages are for whoever runs a server, and begin with the setting's name.
    const [name] = String(error).match(/[A-Z]+_[A-Z_]+/) ?? [];
    throw new BackupRefusal(`备份中的设置 ${name} 会使程序无法启动，当前数据未修改`);
  }
  return {};
}
