import { existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, vi } from 'vitest';

export interface AgentScript {
  /** What it prints for `--version`. */
  version?: string;
  /** How long it takes until it reads. */
  startMs?: number;
  /** What it prints for a request: events, or text as it stands. */
  events?: (object | string)[];
  /** So many lines of progress come before. */
  flood?: number;
  stderr?: string;
  exitCode?: number;
  /** It gives no answer. */
  isSilent?: boolean;
  dieBefore?: boolean;
  dieAfterRequest?: boolean;
  ignoreTerm?: boolean;
}

interface AgentEvent {
  event: 'start' | 'request' | 'SIGTERM' | 'end';
  pid: number;
  args: string[];
  cwd: string;
  environment: NodeJS.ProcessEnv;
  request: unknown;
}

export const agentBinary = join(import.meta.dirname, 'agent-cli.mjs');

/** Tells the agents that this process starts from now on what to do, and what has happened to them. */
export function scriptAgent(script: AgentScript = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'quorvel-agent-'));
  const log = join(folder, 'log');
  const write = (script: AgentScript) => writeFileSync(join(folder, 'script.json'), JSON.stringify(script));
  write(script);
  vi.stubEnv('AGENT_SCRIPT', join(folder, 'script.json'));
  vi.stubEnv('AGENT_LOG', log);
  const events = (event?: AgentEvent['event']) => {
    const lines = existsSync(log) ? readFileSync(log, 'utf8').split('\n').slice(0, -1) : [];
    const all = lines.map((line): AgentEvent => JSON.parse(line));
    return event ? all.filter((one) => one.event === event) : all;
  };
  const seen = (event: AgentEvent['event'], count: number) =>
    expect.poll(() => events(event).length, { message: event }).toBe(count);
  return { folder, script: write, events, seen };
}
