import { spawn } from 'node:child_process';
import { writeSync } from 'node:fs';
import { systemClock } from '../clock.ts';
import { endProgram, NOT_STARTED } from './foreign-program.ts';

// Runs the program that its arguments name, and ends it when the process that wants it has gone: `foreign-program.ts`
// starts it.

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
