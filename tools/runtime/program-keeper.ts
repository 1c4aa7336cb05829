import { spawn } from 'node:child_process';
import { writeSync } from 'node:fs';
import { systemClock } from '../clock.ts';
import { endProgram } from './foreign-program.ts';

// Runs the program that its arguments name, and ends it when the process that wants it has gone, even if that was killed:
// `foreign-program.ts` starts it.

/** What shells give for a program that can't be started. */
const NOT_STARTED = 127;

delete process.env.ELECTRON_RUN_AS_NODE;
const [command = '', ...args] = process.argv.slice(2);
process.once('uncaughtException', giveUp);
const program = spawn(command, args, { stdio: ['ignore', 'ignore', 'inherit'], windowsHide: true });
program.once('error', giveUp);
program.once('exit', (code) => process.exit(code ?? 1));
process.once('disconnect', () => endProgram(program, systemClock));

function giveUp({ message }: Error): void {
  writeSync(process.stderr.fd, message);
  process.exit(NOT_STARTED);
}
