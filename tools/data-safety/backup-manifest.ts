import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { pipeline } from 'node:stream/promises';
import { z } from 'zod';

export const BACKUP_KIND = 'velmora-whatsapp-backup';

/** What a package says of itself, in its `backup.json` and in the file beside it. */
export interface BackupManifest {
  directories: string[];
  kind: typeof BACKUP_KIND;
  version: 2;
  appVersion: string;
  database: 'embedded';
  createdAt: string;
  source: string;
  /** Which installation made it. Old packages do not say. */
  installation?: string | undefined;
  /** Every file but the manifest itself. */
  inventory: { name: string; size: number; sha256: string }[];
}

/** Old backups do not say what made them. */
export const sourceSchema = z.string().default('旧版启动备份');

export async function sha256Of(file: string): Promise<string> {
  const hash = createHash('sha256');
  await pipeline(createReadStream(file), hash);
  return hash.digest('hex');
}
