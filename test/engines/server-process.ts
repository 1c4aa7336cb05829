import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { randomInt } from 'node:crypto';
import { once } from 'node:events';
import { chownSync, closeSync, mkdtempSync, openSync, readFileSync, rmSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { promisify } from 'node:util';
import { findProgram } from './programs.ts';

export interface DatabaseServer {
  url: string;
  stop(): Promise<void>;
}

// Neither database server agrees to run as root, so root starts them as "nobody".
const user = process.getuid?.() === 0 ? { uid: 65534, gid: 65534 } : {};

export function serverFolder(name: string): string {
  const folder = mkdtempSync(join(tmpdir(), `quorvel-${name}-`));
  if (user.uid) chownSync(folder, user.uid, user.gid);
  return folder;
}

function program(name: string): string {
  const path = findProgram(name);
  if (!path) throw new Error(`These tests need ${name}; .ci/run names the Debian package.`);
  return path;
}

/** Tests that run side by side have a thousand each, below those that the system gives to whoever asks for any. */
const firstPort = 11_000 + 1000 * (Number(process.env.VITEST_POOL_ID ?? 0) % 20);
let lastPort = randomInt(1000);

/** Nobody else takes it before it is used. */
export async function freePort(): Promise<number> {
  for (;;) {
    // A program that finds its port taken goes on to the next ones.
    lastPort = (lastPort + 7) % 1000;
    const port = firstPort + lastPort;
    const server = createServer().listen(port, '127.0.0.1');
    const isFree = await once(server, 'listening').catch(() => undefined);
    server.close();
    if (isFree) return port;
  }
}

export async function runProgram(name: string, args: string[]): Promise<void> {
  await promisify(execFile)(program(name), args, user);
}

/** Starts a server and waits until its port answers. Stopping it also removes its folder. */
export async function startServer(options: {
  folder: string;
  name: string;
  args: string[];
  port: number;
}): Promise<() => Promise<void>> {
  const { folder, name, args, port } = options;
  const log = join(folder, 'server.log');
  const output = openSync(log, 'w');
  const child = spawn(program(name), args, { ...user, stdio: ['ignore', output, output] });
  closeSync(output);
  const kill = () => child.kill('SIGKILL');
  process.once('exit', kill);
  while (!(await answers(port))) {
    if (child.exitCode !== null)
      throw new Error(`${basename(name)} has ended:\n${readFileSync(log, 'utf8')}`);
    await setTimeout(20);
  }
  return async () => {
    process.off('exit', kill);
    await end(child);
    rmSync(folder, { recursive: true, force: true });
  };
}

async function end(child: ChildProcess): Promise<void> {
  if (child.exitCode !== null || child.signalCode !== null) return;
  child.kill('SIGKILL');
  await once(child, 'exit');
}

async function answers(port: number): Promise<boolean> {
  const socket = connect(port, '127.0.0.1');
  try {
    await once(socket, 'connect');
    return true;
  } catch {
    return false;
  } finally {
    socket.destroy();
  }
}
