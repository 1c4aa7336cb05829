// Brings a checkout up to date before `npm start` and `npm test`: packages, then what is built from the sources.
// It runs on whatever Node the machine has, so it is plain JavaScript and uses built-in modules only.
// `npm start` calls it in parentheses: a shell remembers where it found `node`, and this may bring another.
import { execSync, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { uptime } from 'node:os';
import { delimiter, dirname, join, resolve } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';

// npm does the same for its scripts: our tools are found, and the project's own Node before the machine's.
process.env.PATH = resolve('node_modules/.bin') + delimiter + process.env.PATH;
// Set for another program, it would have the page built for developers, which is slow.
delete process.env.NODE_ENV;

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
  if (status === 0) return;
  // Half of it would pass for the whole at the next start.
  rmSync(output, { recursive: true, force: true });
  process.exit(status ?? 1);
}

/** Whether the start that has claimed the folder is still at it. It may have been killed, and its number given on since. */
function isAtWork(claim) {
  try {
    const pid = Number(readFileSync(claim, 'utf8'));
    const isFromEarlier = changed(claim) < Date.now() - uptime() * 1000;
    return pid !== process.pid && !isFromEarlier && process.kill(pid, 0);
  } catch (error) {
    return error.code !== 'ESRCH';
  }
}

/** Two at once would delete each other's packages: the second goes on when the first is done. */
async function awaitTurn() {
  const claim = 'dist/preparing';
  for (let isTold = false; ; ) {
    try {
      mkdirSync('dist', { recursive: true });
      writeFileSync(claim, String(process.pid), { flag: 'wx' });
      process.once('exit', () => rmSync(claim, { force: true }));
      return;
    } catch (error) {
      // Whoever may write nothing here breaks nothing either.
      if (error.code !== 'EEXIST') return;
    }
    if (isAtWork(claim)) {
      if (!isTold) console.log('Waiting for another start that is preparing this folder …');
      isTold = true;
      await delay(200);
    } else rmSync(claim, { force: true });
  }
}

// The tools that build the page read a path as an address, which ends there.
if (/[#?]/.test(process.cwd()) && changed('dist/web/index.html') < changed('web', 'shared')) {
  console.error(`Please rename the folder: its path must hold neither "#" nor "?": ${process.cwd()}`);
  process.exit(1);
}
await awaitTurn();

let npm;
// Asked to end, npm would go on for a while and then delete what the next start uses. All other steps end by
// themselves, and this script after them.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => npm?.kill('SIGKILL'));

/** Whatever the user's own settings say, all packages are needed here, and none of their install scripts. */
async function runNpm(...command) {
  const options = ['--include=dev', '--include=optional', '--no-engine-strict', '--ignore-scripts'];
  // Other package managers name themselves there.
  const [running] = process.env.npm_execpath?.match(/.*\bnpm-cli\.js$/) ?? [];
  const program = running ?? `${execSync('npm exec -c "node -p process.env.npm_execpath"')}`.trim();
  const args = [program, ...command, ...options, '--prefer-offline', '--loglevel=error'];
  npm = spawn('node', args, { stdio: 'inherit' }); // This one may be gone by now: npm renews it, too.
  const [status] = await once(npm, 'exit');
  if (status !== 0) process.exit(status ?? 1);
}

const packages = 'node_modules/.package-lock.json';
if (changed(packages) < changed('package.json', 'package-lock.json', '.npmrc')) {
  console.log('Installing packages …');
  // npm writes this file last. Without it some packages may be half unpacked, and only `ci` unpacks all again.
  const command = existsSync(packages) ? ['install', '--no-save'] : ['ci'];
  rmSync(packages, { force: true });
  await runNpm(...command);
}
// Older npm removes the link to the project's own Node, together with the packages for other systems.
if (process.env.npm_execpath && !existsSync('node_modules/.bin/node')) {
  // While npm trusts its list of what is installed, it links nothing.
  utimesSync('node_modules', new Date(), new Date());
  await runNpm('rebuild');
  // What it couldn't download, npm leaves out without a word. The machine's own Node may do.
  if (spawnSync('node -e "process.exit(+!process.features.typescript)"', { shell: true }).status !== 0) {
    utimesSync(packages, 0, 0); // The next start installs again.
    console.error('Node.js 24 is missing. Start again to download it, or install it yourself.');
    process.exit(1);
  }
}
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
