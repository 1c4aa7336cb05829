import { execFileSync } from 'node:child_process';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { expect, test } from 'vitest';

const repository = resolve(import.meta.dirname, '../..');

test.each([
  ['', repository],
  [join(tmpdir(), 'chosen'), join(tmpdir(), 'chosen')],
])('with VORN_DATA_ROOT %j the data root does not depend on the folder of the start', (chosen, expected) => {
  const program = `
    import { applicationRoot, projectRoot } from ${JSON.stringify(import.meta.resolve('./roots.ts'))};
    console.log(JSON.stringify([applicationRoot, projectRoot]));`;
  const output = execFileSync(process.execPath, ['--input-type=module', '-e', program], {
    cwd: tmpdir(),
    env: { ...process.env, VORN_DATA_ROOT: chosen },
    encoding: 'utf8',
  });
  expect(JSON.parse(output)).toEqual([repository, expected]);
});
