// With 5,000 chats and 250,000 messages the server starts within 1.5 times the time that it needs with 50 chats.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { freePort } from '../test/engines/server-process.ts';
import { fillDatabase } from './filled-database.ts';
import { median } from './median.ts';

const LIMIT = 1.5;
const ROUNDS = 7;

const [small, large] = [await filledRoot(50 * 50), await filledRoot(5000 * 50)];
const times: { small: number[]; large: number[] } = { small: [], large: [] };
for (let round = 0; round < ROUNDS; round++) {
  times.small.push(await timeToStart(small));
  times.large.push(await timeToStart(large));
}
for (const root of [small, large]) rmSync(root, { recursive: true });
const [few, many] = [median(times.small), median(times.large)];
const ratio = many / few;
console.log(
  `The server starts with 50 chats after ${few.toFixed(0)} ms, with 5,000 after ${many.toFixed(0)} ms. Ratio ${ratio.toFixed(2)}, at most ${LIMIT}.`,
);
process.exit(ratio > LIMIT ? 1 : 0);

async function filledRoot(messages: number): Promise<string> {
  const root = mkdtempSync(join(tmpdir(), 'quorvel-bench-'));
  mkdirSync(join(root, '.data/whatsapp'), { recursive: true });
  await fillDatabase(root, messages);
  return root;
}

/** Until the server has written where it listens. */
async function timeToStart(root: string): Promise<number> {
  const record = join(root, '.data/runtime.json');
  rmSync(record, { force: true });
  const start = performance.now();
  const program = spawn(process.execPath, ['server/main.ts'], {
    env: { PATH: process.env.PATH, VORN_DATA_ROOT: root, API_PORT: String(await freePort()) },
    stdio: 'ignore',
  });
  while (!existsSync(record) || !readFileSync(record, 'utf8').includes('apiPort')) {
    if (program.exitCode !== null) throw new Error(`The server has ended with ${program.exitCode}`);
    await delay(5);
  }
  const time = performance.now() - start;
  program.kill();
  await once(program, 'close');
  return time;
}
