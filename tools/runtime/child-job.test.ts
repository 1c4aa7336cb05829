import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, test } from 'vitest';
import { untilGone } from '../../test/builders/api-process.ts';
import { runJob } from './child-job.ts';

const folder = mkdtempSync(join(tmpdir(), 'quorvel-job-'));

function script(name: string, text: string): URL {
  const path = join(folder, `${name}.mjs`);
  writeFileSync(path, `import { parentPort, workerData } from 'node:worker_threads';\n${text}`);
  return pathToFileURL(path);
}

test('a job is answered, and one that breaks down takes nothing along', async () => {
  const double = script('double', 'parentPort.postMessage(workerData.map((byte) => byte * 2));');
  expect(await runJob(double, Buffer.from([1, 2]), 60_000)).toEqual(Uint8Array.from([2, 4]));
  for (const [name, text, message] of [
    ['throws', 'throw new Error("A strange file");', 'A strange file'],
    ['silent', '', 'No answer'],
    ['crashes', 'process.kill(process.pid, "SIGKILL");', 'The process ended before its work'],
  ] as const) {
    await expect(runJob(script(name, text), null, 60_000), name).rejects.toThrow(message);
  }
  const greedy = script(
    'greedy',
    'const taken = []; for (;;) { taken.push(Buffer.alloc(1e6, 1)); await new Promise(setImmediate); }',
  );
  await expect(runJob(greedy, null, 60_000, 300e6)).rejects.toThrow('The process ended before its work');
});

test('a job that never ends is ended with the process that wanted it', async () => {
  const pidFile = join(folder, 'pid');
  const endless = script(
    'endless',
    `import { writeFileSync } from 'node:fs';
    writeFileSync(workerData, String(process.pid));
    for (;;);`,
  );
  const starter = join(folder, 'starter.mjs');
  const jobs = JSON.stringify(new URL('./child-job.ts', import.meta.url));
  writeFileSync(
    starter,
    `import { runJob } from ${jobs};
    await runJob(new URL(${JSON.stringify(endless)}), ${JSON.stringify(pidFile)}, 600_000);`,
  );
  const owner = spawn(process.execPath, [starter], { stdio: 'ignore' });
  await expect.poll(() => existsSync(pidFile) && readFileSync(pidFile, 'utf8')).toMatch(/^\d+$/);
  owner.kill('SIGKILL');
  await once(owner, 'exit');
  await untilGone(Number(readFileSync(pidFile, 'utf8')));
});
