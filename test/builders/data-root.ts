import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { newDataRoot } from './api-process.ts';

export const masterKey = Buffer.alloc(32, 'k').toString('base64');

/** What a data root needs at least to be backed up. There is no database behind the mark. */
export const smallestData = { '.data/whatsapp/pgdata/PG_VERSION': '19', '.data/dev-master.key': masterKey };

/** A data root with these files, or folders where the name ends in "/"; removed when the running test ends. */
export function buildDataRoot(files: Record<string, string> = smallestData): string {
  const root = newDataRoot();
  writeFiles(root, files);
  return root;
}

export function writeFiles(folder: string, files: Record<string, string>): void {
  for (const [name, content] of Object.entries(files)) {
    const path = join(folder, name);
    mkdirSync(name.endsWith('/') ? path : dirname(path), { recursive: true });
    if (!name.endsWith('/')) writeFileSync(path, content);
  }
}

/** Every file below a folder with its content, and every empty folder. */
export function readFiles(folder: string): Record<string, string> {
  const found: Record<string, string> = {};
  function read(parent: string): void {
    const entries = readdirSync(join(folder, parent), { withFileTypes: true });
    if (entries.length === 0 && parent !== '') found[parent] = '';
    for (const entry of entries) {
      const name = parent + entry.name;
      if (entry.isDirectory()) read(`${name}/`);
      else found[name] = readFileSync(join(folder, name), 'utf8');
    }
  }
  read('');
  return found;
}
