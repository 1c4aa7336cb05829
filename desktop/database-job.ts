import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { dirname } from 'node:path';
import { type Clock, systemClock } from '../tools/clock.ts';
import { BackupRefusal } from '../tools/data-safety/backup-error.ts';
import type { DatabaseJob } from '../tools/data-safety/data-context.ts';
import type { DataWorkerMessage } from './data-worker/worker.ts';
import type { DesktopApp } from './platform/platform.ts';
import { programFiles } from './program-files.ts';

/** From one step to the next. How many there are depends on how much the user has. */
const STEP_LIMIT_MS = 180_000;

/** Runs each job on a copied database in a process of its own, which may take long or break down. */
export function databaseJob(
  { executable, environment }: ReturnType<DesktopApp['scriptProcess']>,
  clock: Clock = systemClock,
): DatabaseJob {
  return async (action, target, source) => {
    const worker = spawn(executable, [programFiles().dataWorker], {
      // The program's own folder may lie in an archive, where nothing can be started.
      cwd: dirname(executable),
      env: environment,
      stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
      windowsHide: true,
    });
    await once(worker, 'spawn');
    let answer: Exclude<DataWorkerMessage, 'step'> | undefined;
    let isStuck = false;
    const awaitStep = () =>
      clock.after(STEP_LIMIT_MS, () => {
        isStuck = true;
        worker.kill('SIGKILL');
      });
    let callOff = awaitStep();
    worker.on('message', (message: DataWorkerMessage) => {
      callOff();
      callOff = awaitStep();
      if (message === 'step') return;
      answer = message;
      // Its database is closed by then, and leaving by itself takes it seconds.
      worker.kill('SIGKILL');
    });
    // An answer may still be on its way when the process has ended, but not when the channel has.
    const ended = Promise.all([once(worker, 'exit'), once(worker, 'disconnect')]);
    worker.send({ action, target, source }, () => {});
    await ended;
    callOff();
    if (answer?.ok) return answer.result;
    if (isStuck) throw new BackupRefusal('数据库校验超时，当前数据未修改');
    if (answer?.ok === false) throw new BackupRefusal(answer.error, answer.code);
    throw new BackupRefusal('数据库损坏或版本不兼容，当前数据未修改');
  };
}
