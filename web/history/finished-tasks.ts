import type { HistoryTasks } from '../../shared/history/history-records.ts';
import { tryStorage } from '../browser-storage.ts';

const KEPT_IDS = 2000;

interface FinishedTask {
  id: string;
  label: string;
}

/** The tasks that have ended by themselves. What the user cancelled is no news. */
function finishedHistoryTasks({ accounts, imports }: HistoryTasks): FinishedTask[] {
  const isFinished = (state: string | undefined) =>
    state === 'completed' || state === 'failed' || state === 'partial';
  const nameOf = (accountId: string) => accounts.find(({ id }) => id === accountId)?.name ?? '所选账号';
  return [
    ...accounts
      .filter(({ sync }) => isFinished(sync?.phase))
      .map(({ id, name, sync }) => ({ id: `sync:${id}:${sync?.runId}`, label: name })),
    ...imports
      .filter(({ batchId, status }) => batchId && isFinished(status))
      .map(({ accountId, batchId }) => ({ id: `file:${accountId}:${batchId}`, label: nameOf(accountId) })),
  ];
}

/** Finds the tasks that have ended since the last look, each once in this browser. */
export class HistoryTaskNotifier {
  #scope: string | undefined;

  /** Gives the names to announce. The first look at a set of accounts only notes what had ended before. */
  collect(tasks: HistoryTasks, storage: Storage): string[] {
    const isFirstLook = tasks.scope !== this.#scope;
    this.#scope = tasks.scope;
    const ended = tryStorage(() => noteFinished(tasks, storage)) ?? [];
    return isFirstLook ? [] : [...new Set(ended.map(({ label }) => label))];
  }
}

/** Gives what was not noted before. */
function noteFinished(tasks: HistoryTasks, storage: Storage): FinishedTask[] {
  const key = `vorn.history-notified.v1:${tasks.scope}`;
  const known: unknown = JSON.parse(storage.getItem(key) ?? '[]');
  if (!Array.isArray(known)) return [];
  const ended = finishedHistoryTasks(tasks).filter(({ id }) => !known.includes(id));
  if (ended.length > 0) {
    const ids = [...known, ...ended.map(({ id }) => id)];
    storage.setItem(key, JSON.stringify(ids.slice(-KEPT_IDS)));
  }
  return ended;
}
