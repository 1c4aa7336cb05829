import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { expect, onTestFinished, vi } from 'vitest';
import type { RuntimeMetadata } from '../../tools/runtime/runtime-record.ts';
import { freePort } from '../engines/server-process.ts';
import { patience } from '../patience.ts';

/** An empty data root, removed when the running test ends. */
export function newDataRoot(): string {
  const root = mkdtempSync(join(tmpdir(), 'quorvel-root-'));
  // Programs that a test has ended by force may still write for a moment.
  onTestFinished(() => rmSync(root, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 }));
  return root;
}

/** One of the product's programs as a process of its own, ended with the running test at the latest. */
export async function startProgram(
  entry: string,
  root: string,
  environment: Record<string, string> = {},
  ...args: string[]
) {
  const program = spawn(process.execPath, [entry, ...args], {
    env: {
      PATH: process.env.PATH,
      VORN_DATA_ROOT: root,
      API_PORT: String(await freePort()),
      WEB_PORT: String(await freePort()),
      ...environment,
    },
  });
  onTestFinished(() => {
    program.kill('SIGKILL');
  });
  let output = '';
  for (const stream of [program.stdout, program.stderr]) {
    stream.setEncoding('utf8').on('data', (text: string) => {
      output += text;
    });
  }
  const ended = once(program, 'close').then(([code]) => ({ code: code as number | null, output }));
  return { program, ended, output: () => output };
}

/** Waits until something is there that the process brings about. */
export async function until<Value>(
  program: ChildProcess,
  find: () => Value | undefined | Promise<Value | undefined>,
): Promise<Value> {
  for (;;) {
    const found = await find();
    if (found !== undefined) return found;
    if (program.exitCode !== null) throw new Error(`The process has ended with ${program.exitCode}`);
    await delay(20);
  }
}

/** Waits for the end of a process that this one need not have started. */
export function untilGone(pid: number): Promise<void> {
  return vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow('ESRCH'), patience);
}

/** The record of the running instance, once the API server listens. */
export function runtimeRecord(root: string): RuntimeMetadata | undefined {
  const file = join(root, '.data/runtime.json');
  const record = existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : {};
  return record.apiPort ? record : undefined;
}
