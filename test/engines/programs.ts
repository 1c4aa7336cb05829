import { existsSync, globSync } from 'node:fs';
import { delimiter, join } from 'node:path';

// Debian keeps the database servers off a user's PATH.
const folders = [
  ...(process.env.PATH ?? '').split(delimiter),
  '/usr/sbin',
  ...globSync('/usr/lib/postgresql/{1[5-9],[2-9]?}/bin'),
];

/** Where this machine keeps the first of these programs, if it has one of them. */
export function findProgram(...names: string[]): string | undefined {
  return names
    .flatMap((name) => folders.map((folder) => join(folder, name)))
    .find((path) => existsSync(path));
}

export const chromiumPath =
  process.env.CHROMIUM ?? findProgram('chromium', 'chromium-browser', 'google-chrome', 'chrome.exe');
