import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { newDataRoot } from '../../test/builders/api-process.ts';
import { patience } from '../../test/patience.ts';
import { acquireInstanceLock, refuseWhileRunning } from './instance-lock.ts';

const holderProgram = `
  import { acquireInstanceLock } from ${JSON.stringify(import.meta.resolve('./instance-lock.ts'))};
  process.stdin.once('data', async () => {
    await acquireInstanceLock().then(() => console.log('holds'), (error) => console.log(error.message));
  });
  console.log('ready');`;

let root: string;
let environment: NodeJS.ProcessEnv;
let lockFile: string;
const children: ChildProcess[] = [];

beforeEach(() => {
  root = newDataRoot();
  environment = { VORN_DATA_ROOT: root };
  lockFile = join(root, '.data', 'workbench.lock');
});
afterEach(() => Promise.all(children.splice(0).map(kill)));

function start(program: string) {
  const child = spawn(process.execPath, ['--input-type=module', '-e', program], {
    env: { ...process.env, ...environment },
    stdio: ['pipe', 'pipe', 'inherit'],
  });
  children.push(child);
  return child;
}

/** Starts processes that ask for the lock at the same moment, and gives their answers. */
async function startHolders(count: number) {
  const holders = Array.from({ length: count }, () => start(holderProgram));
  await Promise.all(holders.map(({ stdout }) => once(stdout, 'data')));
  return Promise.all(
    holders.map(async (child) => {
      child.stdin.write('go');
      const [answer] = await once(child.stdout, 'data');
      return { child, answer: String(answer).trim() };
    }),
  );
}

async function startHolder() {
  const [holder] = await startHolders(1);
  if (holder === undefined) throw new Error('No holder');
  return holder;
}

async function kill(child: ChildProcess): Promise<void> {
  if (child.exitCode !== null || child.signalCode !== null) return;
  child.kill('SIGKILL');
  await once(child, 'exit');
}

test('a second process is refused until the first one is killed', async () => {
  const first = await startHolder();
  expect(first.answer).toBe('holds');
  expect((await startHolder()).answer).toMatch(/^已在运行/);
  await expect(refuseWhileRunning(environment)).rejects.toThrow(/^已在运行/);

  await kill(first.child);
  await refuseWhileRunning(environment);
  const lock = await acquireInstanceLock(environment);
  await expect(acquireInstanceLock(environment)).rejects.toThrow(/^已在运行/);
  await lock.release();
  expect(await readdir(join(root, '.data'))).toEqual([]);
});

test('of many processes that find an abandoned lock one gets it', async () => {
  await kill((await startHolder()).child);
  const holders = await startHolders(8);
  expect(holders.filter(({ answer }) => answer === 'holds')).toHaveLength(1);
});

test('the API server keeps the root locked when the shell has been killed', async () => {
  const api = start('setInterval(() => {}, 60_000)');
  const shell = start(`
    import { acquireInstanceLock } from ${JSON.stringify(import.meta.resolve('./instance-lock.ts'))};
    await (await acquireInstanceLock()).attachApiPid(${api.pid});
    process.kill(process.pid, 'SIGKILL');`);
  await once(shell, 'exit');
  await expect(acquireInstanceLock(environment)).rejects.toThrow(/^已在运行/);
  await kill(api);
  await (await acquireInstanceLock(environment)).release();
});

async function expectStrangerIgnored(written: { startedAt: string; bootId?: string }) {
  const stranger = start('setInterval(() => {}, 60_000)');
  await mkdir(join(root, '.data'));
  await writeFile(lockFile, JSON.stringify({ launchId: 'old', pid: stranger.pid, apiPid: null, ...written }));
  await (await acquireInstanceLock(environment)).release();
}

test('a lock from before the last boot does not count, though a stranger has its process id', () =>
  expectStrangerIgnored({ startedAt: '2001-01-01T00:00:00.000Z' }));

test.runIf(process.platform === 'linux')('on Linux another boot is known without the clock', () =>
  expectStrangerIgnored({ startedAt: new Date().toISOString(), bootId: 'an-earlier-boot' }),
);

test.runIf(process.platform === 'linux')(
  'on Linux a stranger with the id of a killed holder is known',
  async () => {
    await kill((await startHolder()).child);
    const { startedAt: _, ...abandoned } = JSON.parse(await readFile(lockFile, 'utf8'));
    const stranger = start('setInterval(() => {}, 60_000)');
    const startedAt = new Date().toISOString();
    await writeFile(lockFile, JSON.stringify({ ...abandoned, pid: stranger.pid, startedAt }));
    await (await acquireInstanceLock(environment)).release();
  },
);

test.runIf(process.platform === 'linux')(
  'on Linux a killed holder has ended, though its parent takes no notice of it',
  async () => {
    const parent = spawn('sh', ['-c', 'sleep 60 & echo $!; exec sleep 3600']);
    children.push(parent);
    const pid = Number(await once(parent.stdout, 'data'));
    await mkdir(join(root, '.data'));
    await writeFile(lockFile, JSON.stringify({ launchId: 'old', pid, startedAt: new Date() }));
    await expect(refuseWhileRunning(environment)).rejects.toThrow(/^已在运行/);
    process.kill(pid, 'SIGKILL');
    await expect.poll(() => readFile(`/proc/${pid}/stat`, 'utf8'), patience).toContain(') Z ');
    await refuseWhileRunning(environment);
  },
);

test('neither a server that has the id of its killed predecessor nor a damaged lock blocks a start', async () => {
  await mkdir(join(root, '.data'));
  const predecessor = {
    launchId: 'old',
    pid: process.pid,
    startedAt: new Date(performance.timeOrigin - 1000),
  };
  for (const content of [JSON.stringify(predecessor), '']) {
    await writeFile(lockFile, content);
    await (await acquireInstanceLock(environment)).release();
  }
});

test('release leaves the lock of another launch alone', async () => {
  const lock = await acquireInstanceLock(environment);
  const other = JSON.stringify({ launchId: 'other', pid: 1, startedAt: new Date() });
  await writeFile(lockFile, other);
  lock.releaseSync();
  expect(await readFile(lockFile, 'utf8')).toBe(other);
});
