import { lstat, readdir, readFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { isDraft } from '../files/atomic-file.ts';
import { readEnvFile } from '../files/env-file.ts';
import { BackupRefusal } from './backup-error.ts';
import { installationFile } from './installation.ts';
import { exists, nothingIfMissing } from './work-folders.ts';

interface ListedFile {
  /** Relative to the listed folder, with "/" between its parts. */
  name: string;
  size: number;
}

/** A file with its place in the package, or in a copy of the data root. */
export interface SourceFile extends ListedFile {
  path: string;
}

/** Where a package holds the folders that a setting may have moved elsewhere. */
export const storageFolders = {
  EMBEDDED_DB_PATH: '.data/whatsapp/pgdata',
  MEDIA_STORAGE_PATH: '.data/whatsapp/media',
  AVATAR_STORAGE_PATH: '.data/avatars',
  WORKBENCH_IMPORTS_PATH: '.data/imports',
};

export const databaseMark = `${storageFolders.EMBEDDED_DB_PATH}/PG_VERSION`;
export const masterKeyFile = '.data/dev-master.key';

const ignoredParts = ['log', 'logs', 'cache', 'caches', 'avatars', 'cli-workspace', 'tmp', 'temp'];
const ignoredFiles = [
  'workbench.lock',
  'runtime.json',
  'standalone-api.token',
  'backup.log',
  'last-start.json',
];
const ignoredPaths = ['desktop/window.json', 'config/backup.json', installationFile];

/** Attachments are stored under a new id and their old ending: one that a customer sent as a log is no log of ours. */
const attachmentName = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}\.log$/i;

/** Whether a path below a packed folder is left out, with all that lies below it. */
export function ignored(path: string): boolean {
  const parts = path.split('/');
  const name = parts.at(-1) ?? '';
  return (
    parts.some((part) => ignoredParts.includes(part.toLowerCase())) ||
    ignoredFiles.includes(name) ||
    ignoredPaths.includes(path) ||
    isDraft(name) ||
    (/\.log$/i.test(name) && !attachmentName.test(name))
  );
}

/** The files below a folder that a backup holds. A link could lead anywhere, so it ends the listing. */
export async function files(folder: string): Promise<ListedFile[]> {
  return (await listTree(folder)).files;
}

/** Empty folders count too: the database does not open without its own. */
async function listTree(folder: string): Promise<{ files: ListedFile[]; folders: string[] }> {
  const tree = { files: [] as ListedFile[], folders: [] as string[] };
  const root = await lstat(folder).catch(nothingIfMissing);
  if (root?.isSymbolicLink()) throw new BackupRefusal('数据源为链接，不能安全备份');

  async function walk(parent: string): Promise<void> {
    for (const entry of await readdir(join(folder, parent), { withFileTypes: true })) {
      const name = parent + entry.name;
      if (ignored(name)) continue;
      if (entry.isSymbolicLink()) {
        throw new BackupRefusal('数据源含链接，请先移除链接或改为实际文件', 'LINK');
      }
      if (entry.isDirectory()) {
        tree.folders.push(`${name}/`);
        await walk(`${name}/`);
      } else if (entry.isFile()) {
        tree.files.push({ name, size: (await lstat(join(folder, name))).size });
      }
    }
  }
  if (root) await walk('');
  return tree;
}

/** What the data root holds of the user, everything at the place that it has in a package. */
export interface LiveData {
  files: SourceFile[];
  /** Names that end in "/". */
  folders: string[];
  /** The data root's `.env`. */
  env: Record<string, string>;
  /** Whether a setting has moved one of the storage folders. */
  isRelocated: boolean;
}

/** The environment is that of the services, which wins over the data root's `.env`. */
export async function readLiveData(dataRoot: string, environment: NodeJS.ProcessEnv): Promise<LiveData> {
  const env = readEnvFile(join(dataRoot, '.env'));
  const data = await listAt(join(dataRoot, '.data'), '.data/');
  let isRelocated = false;
  for (const [variable, place] of Object.entries(storageFolders)) {
    const folder = resolve(dataRoot, settingOf(variable, environment, env) ?? place);
    if (folder === resolve(dataRoot, place)) continue;
    isRelocated = true;
    const isElsewhere = (name: string) => !name.startsWith(`${place}/`);
    const moved = await listAt(folder, `${place}/`);
    data.files = [...data.files.filter(({ name }) => isElsewhere(name)), ...moved.files];
    data.folders = [...data.folders.filter(isElsewhere), ...moved.folders];
  }
  return { ...data, env, isRelocated };
}

async function listAt(folder: string, place: string): Promise<{ files: SourceFile[]; folders: string[] }> {
  const tree = await listTree(folder);
  return {
    files: tree.files.map(({ name, size }) => ({ name: place + name, size, path: join(folder, name) })),
    folders: [place, ...tree.folders.map((name) => place + name)],
  };
}

/** Whether there is a database that a restore would replace; one on a server counts. */
export async function hasDatabase(dataRoot: string, environment: NodeJS.ProcessEnv): Promise<boolean> {
  const env = readEnvFile(join(dataRoot, '.env'));
  const folder = settingOf('EMBEDDED_DB_PATH', environment, env) ?? storageFolders.EMBEDDED_DB_PATH;
  return !usesEmbeddedDatabase(environment, env) || exists(resolve(dataRoot, folder, 'PG_VERSION'));
}

export function usesEmbeddedDatabase(environment: NodeJS.ProcessEnv, env: Record<string, string>): boolean {
  return (settingOf('DATABASE_CLIENT', environment, env) ?? 'embedded') === 'embedded';
}

/** A blank setting counts as none, as it does for the server. */
function settingOf(
  name: string,
  environment: NodeJS.ProcessEnv,
  env: Record<string, string>,
): string | undefined {
  return environment[name]?.trim() || env[name]?.trim() || undefined;
}

/** The key without which nothing sealed can be read, or undefined when there is none that works. */
export async function masterKey(
  dataRoot: string,
  environment: NodeJS.ProcessEnv,
  env: Record<string, string>,
): Promise<string | undefined> {
  const stored = () => readFile(join(dataRoot, masterKeyFile), 'utf8').catch(() => '');
  const key = settingOf('SESSION_MASTER_KEY', environment, env) ?? (await stored()).trim();
  return Buffer.from(key, 'base64').length === 32 ? key : undefined;
}
