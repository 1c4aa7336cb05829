import { cutText } from '../text.ts';

// A client task and the next action of its conversation can stand for the same thing to do, and then change together.

/** A list that nobody can work off is none. */
export const openTaskLimit = 5;

interface Action {
  text: string | null;
  dueAt: string | null;
}

/** The text of the task that mirrors a next action, which may be longer than a task holds. */
export function taskText(nextAction: string): string {
  return cutText(nextAction, 300);
}

/** Whether a task and the next action of the same conversation stand for the same thing. */
export function sameAction(task: Action, nextAction: Action): boolean {
  const text = plainText(task.text ?? '');
  return (
    text !== '' &&
    text === plainText(taskText(nextAction.text ?? '')) &&
    (task.dueAt && nextAction.dueAt
      ? Date.parse(task.dueAt) === Date.parse(nextAction.dueAt)
      : !task.dueAt && !nextAction.dueAt)
  );
}

function plainText(text: string): string {
  return text.normalize('NFKC').trim().replace(/\s+/g, ' ');
}
