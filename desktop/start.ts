import { spawn } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { applicationRoot } from '../tools/runtime/roots.ts';
import { startInTerminal } from './terminal-program.ts';

// `npm start`. With the argument "demo" on customers to play with, and on data of its own.
const isDemo = process.argv[2] === 'demo';
if (isDemo) {
  Object.assign(process.env, {
    VORN_DATA_ROOT: join(applicationRoot, 'dist/demo'),
    ALLOW_DEMO_PROVIDER: 'true',
    SEED_DEMO: 'true',
  });
}

// There is one window for each user, and it may be at work already: the demo stays beside it.
const electron = !isDemo && hasDisplay() ? findElectron() : undefined;
if (electron) startInWindow(electron);
else await startInTerminal();

function hasDisplay(): boolean {
  return process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
}

/** The package brings its types only; `npx install-electron` adds the program. Importing it would do that unasked. */
function findElectron(): string | undefined {
  const folder = join(applicationRoot, 'node_modules/electron');
  const nameFile = join(folder, 'path.txt');
  const name = existsSync(nameFile) ? readFileSync(nameFile, 'utf8') : 'electron';
  const program = join(process.env.ELECTRON_OVERRIDE_DIST_PATH ?? join(folder, 'dist'), name);
  return existsSync(program) ? program : undefined;
}

function startInWindow(program: string): void {
  const window = spawn(program, [join(applicationRoot, 'dist/desktop/start-electron.js')], {
    stdio: 'inherit',
    // The terminals of some editors hand on a setting that would make a bare script of the window's program.
    env: { ...process.env, VORN_SOURCE_NODE: process.execPath, ELECTRON_RUN_AS_NODE: undefined },
  });
  for (const signal of ['SIGINT', 'SIGTERM'] as const) process.on(signal, () => window.kill(signal));
  window.once('exit', (code) => process.exit(code ?? 1));
}
