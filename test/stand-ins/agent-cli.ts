import { join } from 'node:path';
import { scriptProgram } from './scripted-program.ts';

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
  /** It starts a program that goes on and holds the agent's output open. */
  leavesHelper?: boolean;
}

interface AgentEvent {
  event: 'start' | 'request' | 'helper' | 'SIGTERM' | 'end';
  pid: number;
  args: string[];
  cwd: string;
  environment: NodeJS.ProcessEnv;
  request: unknown;
}

export const agentBinary = join(import.meta.dirname, 'agent-cli.mjs');

export const scriptAgent = (script: AgentScript) => scriptProgram<AgentScript, AgentEvent>('AGENT', script);
