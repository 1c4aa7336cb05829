// Brings a checkout up to date before `npm start` and `npm test`: packages, then what is built from the sources.
// It runs on whatever Node the machine has, so it is plain JavaScript and uses built-in modules only.
import { spawnSync } from 'node:child_process';
import { readdirSync, statSync } from 'node:fs';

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
  ['server/db/migrations', 'server/db/schema', 'server/db/knowledge/seeds', packages],
  'Preparing the database …',
  'node server/db/prepare-database.ts',
);
