import { chmodSync, mkdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import react from '@vitejs/plugin-react';
import { playwright } from '@vitest/browser-playwright';
import { defineConfig, type TestProjectInlineConfiguration } from 'vitest/config';
import { chromiumPath, findProgram } from './test/engines/programs.ts';
import { patience } from './test/patience.ts';

// Many tests start real servers and browsers: long limits, and cores left for what they start.
const limits = { testTimeout: 900_000, hookTimeout: 900_000, expect: { poll: patience } };
const storeTests = '**/*.store.test.ts';
/** Store tests replace no module: their files share what is loaded, which saves a third of their time. */
const storeProject = { isolate: false, ...limits };
/** Of these each runs on one engine only: they are slow, or about that engine. */
const embeddedTests = '**/*.embedded.test.ts';
const mariadbTests = '**/*.mariadb.test.ts';

/** What a user's machine lacks leaves its tests out, in plain sight; in CI it is a failure. */
function needs(program: string | undefined, name: string, ...projects: TestProjectInlineConfiguration[]) {
  if (program) return projects;
  if (process.env.CI) throw new Error(`${name} is missing: .ci/run installs it.`);
  console.warn(`${name} is not installed: its tests are left out.`);
  return [];
}

// A terminal set for production would give the page tests a React that lacks what they need.
process.env.NODE_ENV = 'test';

// What tests and their programs leave in the system's temporary folder goes with the run. Some run as another user.
const folderName = `quorvel-tests-${process.pid}`;
// This file is read twice.
if (basename(tmpdir()) !== folderName) {
  const folder = join(tmpdir(), folderName);
  mkdirSync(folder);
  chmodSync(folder, 0o1777);
  Object.assign(process.env, { TMPDIR: folder, TEMP: folder, TMP: folder });
  process.once('exit', () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
}

export default defineConfig({
  test: {
    maxWorkers: '50%',
    reporters: ['default', './test/closing-line.ts'],
    projects: [
      {
        test: {
          name: 'node',
          include: ['{shared,server,tools,desktop,test}/**/*.test.ts'],
          exclude: [storeTests, embeddedTests, mariadbTests, 'test/journeys/**'],
          // A process for each: in threads of one process, programs compiled to WebAssembly can end all of them.
          pool: 'forks',
          ...limits,
        },
      },
      // The same store tests on every engine. The servers' runs live in time zones on both sides
      // of UTC, so that a date that moves with the machine's zone is seen.
      {
        test: {
          name: 'embedded',
          include: [storeTests, embeddedTests],
          provide: { engine: 'embedded' },
          ...storeProject,
        },
      },
      ...needs(findProgram('postgres'), 'PostgreSQL', {
        test: {
          name: 'postgres',
          include: [storeTests],
          provide: { engine: 'postgres' },
          env: { TZ: 'Asia/Shanghai' },
          globalSetup: './test/engines/postgres.ts',
          ...storeProject,
        },
      }),
      ...needs(findProgram('postgres') && findProgram('mariadbd'), 'MariaDB with PostgreSQL', {
        test: {
          name: 'mariadb',
          include: [storeTests, mariadbTests],
          provide: { engine: 'mariadb' },
          env: { TZ: 'America/Los_Angeles' },
          globalSetup: ['./test/engines/postgres.ts', './test/engines/mariadb.ts'],
          ...storeProject,
        },
      }),
      ...needs(
        chromiumPath,
        'Chromium',
        {
          plugins: [react()],
          // Found only while the tests run, it would reload them in the middle.
          optimizeDeps: { include: ['@tanstack/react-virtual', '@base-ui/react/popover'] },
          test: {
            name: 'web',
            include: ['web/**/*.test.tsx'],
            ...limits,
            browser: {
              enabled: true,
              headless: true,
              provider: playwright({ launchOptions: { executablePath: chromiumPath ?? '', ...patience } }),
              connectTimeout: patience.timeout,
              instances: [{ browser: 'chromium' }],
            },
          },
        },
        {
          test: { name: 'journeys', include: ['test/journeys/**/*.test.ts'], ...limits },
        },
      ),
    ],
  },
});
