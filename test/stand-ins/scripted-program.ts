import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, vi } from 'vitest';
import { newDataRoot } from '../builders/api-process.ts';

/**
 * Tells the stand-ins that this process starts in the running test what to do, and tells what has happened to them. They
 * find both files in their environment, by the prefix.
 */
export function scriptProgram<Script, Event extends { event: string }>(prefix: string, script: Script) {
  const folder = newDataRoot();
  const scriptFile = join(folder, 'script.json');
  const log = join(folder, 'log');
  const write = (script: Script) => writeFileSync(scriptFile, JSON.stringify(script));
  write(script);
  vi.stubEnv(`${prefix}_SCRIPT`, scriptFile);
  vi.stubEnv(`${prefix}_LOG`, log);
  onTestFinished(() => {
    vi.unstubAllEnvs();
  });
  const events = (event?: Event['event']) => {
    const lines = existsSync(log) ? readFileSync(log, 'utf8').split('\n').slice(0, -1) : [];
    const all = lines.map((line): Event => JSON.parse(line));
    return event ? all.filter((one) => one.event === event) : all;
  };
  const seen = (event: Event['event'], count: number) =>
    expect.poll(() => events(event).length, { message: event }).toBe(count);
  return { folder, script: write, events, seen };
}
