// The window shows the client within half a second once the API server is ready, and that takes at most three times as
// long as its database alone. A body of ten times the size raises the main process's peak memory at most 1.2 times.
import { fork, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { openDatabase } from '../server/db/open-database.ts';
import { takeSeat } from '../test/builders/desktop-hand.ts';
import { chromiumPath } from '../test/engines/programs.ts';
import { freePort } from '../test/engines/server-process.ts';
import { readRuntimeSync } from '../tools/runtime/runtime-record.ts';

const LIMITS = { windowMs: 500, start: 3, memory: 1.2 };
const ROUNDS = 7;
const MB = 1024 * 1024;
const AMOUNT = 200 * MB;

const [, , folderToOpen] = process.argv;
if (folderToOpen) await openAlone(folderToOpen);
else await measure();

/** In a process of its own, as the API server does it. */
async function openAlone(embeddedDbPath: string): Promise<void> {
  const database = await openDatabase({ databaseClient: 'embedded', embeddedDbPath });
  await database.query('SELECT 1');
  process.send?.('open');
  await database.close();
  process.exit();
}

async function measure(): Promise<void> {
  const root = mkdtempSync(join(tmpdir(), 'quorvel-bench-'));
  // With a fresh backup there, no start makes one.
  const first = await startProgram(root);
  await first.evaluate('vornData.backup()');
  await first.quit();

  const [alone, ready, shown]: [number[], number[], number[]] = [[], [], []];
  let memory = Number.NaN;
  for (let round = 0; round < ROUNDS; round++) {
    alone.push(await timeToOpen(join(root, '.data/whatsapp/pgdata')));
    const program = await startProgram(root);
    ready.push(program.readyMs);
    shown.push(program.shownMs - program.readyMs);
    if (round === ROUNDS - 1) memory = await growthOfMemory(program.pid, program.origin);
    await program.quit();
  }
  rmSync(root, { recursive: true, maxRetries: 10 });

  const start = fastest(ready) / fastest(alone);
  console.log(
    `API server ready after ${fastest(ready).toFixed(0)} ms, database alone ${fastest(alone).toFixed(0)} ms. Ratio ${start.toFixed(2)}, at most ${LIMITS.start}.`,
  );
  console.log(
    `The window shows the client ${fastest(shown).toFixed(0)} ms later, at most ${LIMITS.windowMs} ms.`,
  );
  process.exit(start > LIMITS.start || fastest(shown) > LIMITS.windowMs || memory > LIMITS.memory ? 1 : 0);
}

async function timeToOpen(folder: string): Promise<number> {
  const start = performance.now();
  const opener = fork(import.meta.filename, [folder]);
  await once(opener, 'message');
  const time = performance.now() - start;
  await once(opener, 'exit');
  return time;
}

async function startProgram(root: string) {
  const handAddress = join(root, 'hand');
  const ports = { API_PORT: String(await freePort()), WEB_PORT: String(await freePort()) };
  const seat = { CHROMIUM: chromiumPath, DESKTOP_APPDATA: join(root, 'app'), DESKTOP_HAND: handAddress };
  const start = performance.now();
  const program = spawn(process.execPath, ['desktop/start-chromium.ts'], {
    env: { ...process.env, VORN_DATA_ROOT: root, ...ports, ...seat },
    stdio: 'inherit',
  });
  process.once('exit', () => program.kill('SIGKILL'));
  const { pid = 0 } = program;
  const ended = once(program, 'exit');
  const readiness = apiReadiness(root, pid).then(() => performance.now() - start);
  const { see, act, evaluate } = await takeSeat(handAddress);
  await see('window');
  const shownMs = performance.now() - start;
  if (!(await evaluate('document.body.innerText'))) throw new Error('The window is empty');
  return {
    pid,
    origin: String(await evaluate('location.origin')),
    readyMs: await readiness,
    shownMs,
    evaluate,
    async quit() {
      act({ do: 'chooseTray', label: '退出' });
      await ended;
    },
  };
}

/** Asks the API server itself, so that the program's own way of waiting counts as part of the window's time. */
async function apiReadiness(root: string, pid: number): Promise<void> {
  for (;;) {
    const record = readRuntimeSync({ VORN_DATA_ROOT: root });
    if (record?.pid === pid && record.apiPort) {
      const answer = await fetch(`http://127.0.0.1:${record.apiPort}/api/health/ready`);
      if (answer.ok) return;
    }
    await delay(5);
  }
}

async function growthOfMemory(pid: number, origin: string): Promise<number> {
  const small = await peakWhileSending(pid, origin, 4 * MB);
  const large = await peakWhileSending(pid, origin, 40 * MB);
  const ratio = large / small;
  console.log(
    `Peak memory of the main process: ${small.toFixed(0)} MB while bodies of 4 MB pass, ${large.toFixed(0)} MB with 40 MB each. Ratio ${ratio.toFixed(2)}, at most ${LIMITS.memory}.`,
  );
  return ratio;
}

/** The same amount passes in bodies of either size: what counts is whether a whole one is ever held. */
async function peakWhileSending(pid: number, origin: string, bytes: number): Promise<number> {
  // Linux then counts the peak anew.
  writeFileSync(`/proc/${pid}/clear_refs`, '5');
  const query = 'accountId=00000000-0000-4000-8000-000000000000';
  for (let sent = 0; sent < AMOUNT; sent += bytes) {
    const answer = await fetch(`${origin}/quendral/api/v1/imports/whatsapp-text/file?${query}`, {
      method: 'POST',
      headers: { 'content-type': 'application/octet-stream', 'x-file-name': 'chat.zip' },
      body: new Uint8Array(bytes),
    });
    await answer.text();
    if (answer.status !== 422) throw new Error(`The body was not read: ${answer.status}`);
  }
  const [, peak] = /VmHWM:\s+(\d+) kB/.exec(readFileSync(`/proc/${pid}/status`, 'utf8')) ?? [];
  return Number(peak) / 1024;
}

/** What other programs take away in some of the rounds does not count. */
function fastest(times: number[]): number {
  return Math.min(...times);
}
