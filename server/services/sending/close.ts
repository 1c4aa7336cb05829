import { DomainError } from '../../../shared/domain-error.ts';
import { endsWithin } from '../../../tools/clock.ts';
import type { QueueState } from './queue-state.ts';

/** A message that takes longer stays `sending` in the file, and is in doubt after the next start. */
const RUNNING_LIMIT_MS = 15_000;

export async function close(queue: QueueState): Promise<void> {
  queue.isClosing = true;
  queue.passes.stop();
  await endsWithin(queue.clock, RUNNING_LIMIT_MS, workEnds(queue));
  try {
    await queue.file.close();
  } finally {
    const message = '应用已暂停发送，队列已保存，重启后继续';
    for (const { reject } of queue.callers.values()) reject(new DomainError('SEND_PAUSED', 503, message));
    queue.callers.clear();
  }
}

async function workEnds(queue: QueueState): Promise<void> {
  await queue.actionsSettled();
  await queue.passes.settled();
  await Promise.all(Array.from(queue.dispatches.values(), ({ task }) => task));
  await Promise.all(Array.from(queue.accounting.values(), ({ running }) => running));
}
