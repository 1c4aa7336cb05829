import { type ChildProcess, type ForkOptions, fork } from 'node:child_process';

/** Starts one of our own scripts as a process of its own, with a line to talk over. It hears when ours has gone. */
export function forkScript(script: URL, args: string[], options: ForkOptions): ChildProcess {
  return fork(script, args, {
    ...options,
    execArgv: [],
    // In the desktop's framework, our own program is a Node only when told so.
    env: { ...(options.env ?? process.env), ...(process.versions.electron && { ELECTRON_RUN_AS_NODE: '1' }) },
  });
}
