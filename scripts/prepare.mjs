// Brings a checkout up to date before `npm start` and `npm test`: packages, then what is built from the sources.
// It runs on whatever Node the machine has, so it is plain JavaScript and uses built-in modules only.
import { spawnSync } from 'node:child_process';
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { delimiter, dirname, join, resolve } from 'node:path';

// npm does the same for its scripts: our tools are found, and the project's own Node before the machine's.
process.env.PATH = resolve('node_modules/.bin') + delimiter + process.env.PATH;

/** When the newest of these files and folders was last changed; 0 if there is none. */
function changed(...paths) {
  let newest = 0;
  for (const path of paths) {
    const info = statSync(path, { throwIfNoEntry: false });
    if (!info) continue;
    newest = Math.max(newest, info.mtimeMs);
    if (info.isDirectory())
      newest = Math.max(newest, changed(...readdirSync(path).map((name) => `${path}/${name}`)));
  }
  return newest;
}

/** The file and all of ours that it imports. */
function modulesOf(file, found = new Set()) {
  if (found.has(file)) return found;
  found.add(file);
  const imports = readFileSync(file, 'utf8').matchAll(/(?:from|import\()\s*'(\.[^']+)'/g);
  for (const [, path] of imports) modulesOf(join(dirname(file), path), found);
  return found;
}

function make(output, inputs, purpose, command) {
  if (changed(output) >= changed(...inputs)) return;
  console.log(purpose);
  const { status } = spawnSync(command, { shell: true, stdio: 'inherit' });
  if (status !== 0) process.exit(status ?? 1);
}

const packages = 'node_modules/.package-lock.json';
const install = process.env.CI ? 'ci' : 'install --no-save';
make(
  packages,
  ['package.json', 'package-lock.json', '.npmrc'],
  'Installing packages …',
  `npm ${install} --prefer-offline --loglevel=error`,
);
make(
  'resources/ocr',
  ['scripts/copy-assets.mjs', packages],
  'Copying fonts and language data …',
  'node scripts/copy-assets.mjs',
);
make(
  'dist/web/index.html',
  ['web', 'shared', packages],
  'Building the web client …',
  'vite build web --logLevel warn',
);
make(
  'dist/desktop',
  ['desktop', 'tools', 'shared', packages],
  'Building the desktop program …',
  'rolldown -c desktop/rolldown.config.js --silent',
);
make(
  'dist/database',
  [...modulesOf('server/db/prepare-database.ts'), packages],
  'Preparing the database …',
  'node server/db/prepare-database.ts',
);
