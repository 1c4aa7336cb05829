import { spawnSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { expect, test } from 'vitest';
import { newDataRoot } from './builders/api-process.ts';

test('says what to do where only an old Node is there, and asks npm for the right one at every start', () => {
  const folder = newDataRoot();
  writeFileSync(join(folder, 'package.json'), '{}');
  // Like npm, it says nothing of a package that it could not download.
  const npm_execpath = join(folder, 'npm-cli.js');
  writeFileSync(
    npm_execpath,
    `const { mkdirSync, writeFileSync } = require('node:fs');
    mkdirSync('node_modules', { recursive: true });
    writeFileSync('node_modules/.package-lock.json', '{}');
    console.log(process.argv[2]);`,
  );
  const prepare = () =>
    spawnSync(process.execPath, [resolve('scripts/prepare.mjs')], {
      cwd: folder,
      env: { ...process.env, npm_execpath, NODE_OPTIONS: '--no-strip-types' },
      encoding: 'utf8',
    });
  for (const command of ['ci', 'install']) {
    expect(prepare()).toMatchObject({
      status: 1,
      stdout: `Installing packages …\n${command}\nrebuild\n`,
      stderr: expect.stringMatching(/^Node.js 24 is missing\. .*\n$/),
    });
  }
});
