import { rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { confirmedSend, mayHaveLeft } from '../../../shared/messages/send-state.ts';
import { unknownText, wasRefused } from '../../providers/send-outcome.ts';
import { acknowledge, park } from './accounting.ts';
import { QueueFile } from './queue-file.ts';
import type { QueueState } from './queue-state.ts';
import type { SendJob } from './send-job.ts';

/**
 * Takes up what was in the queue when a restore replaced the data. None of it leaves by itself: whoever goes back to
 * earlier data decides on each anew.
 */
export async function takeReplacedSends(queue: QueueState): Promise<void> {
  const { path } = queue.needs;
  if (path === undefined) return;
  const folder = join(dirname(path), 'replaced-sends');
  const nothing = { jobs: [], failed: [], history: [] };
  const { jobs, failed } = await new QueueFile(join(folder, basename(path)), () => nothing)
    .read()
    .catch((error) => {
      queue.logFailure('replaced_sends_unreadable', error);
      return nothing;
    });
  for (const job of [...failed, ...jobs]) await take(queue, job);
  await rm(folder, { recursive: true, force: true }).catch((error) =>
    queue.logFailure('replaced_sends_left_behind', error),
  );
}

/** What this job says is newer than what the restored data know of the same message, unless they know that it left or was withdrawn. */
async function take(queue: QueueState, job: SendJob): Promise<void> {
  const { repository } = queue.needs;
  const { accountId, conversationId, clientMessageId } = job.command;
  const stored = await repository.findMessageByIdempotency(accountId, null, clientMessageId);
  const restored = queue.find(job.id);
  if (restored?.receipt || confirmedSend(stored) || stored?.revokedAt) return;
  const hasChat = (await repository.conversationOfAnyOwner(conversationId))?.accountId === accountId;
  if (job.receipt && !hasChat) return;

  if (restored) queue.remove(restored);
  queue.retained.push(job);
  // One that can't be stored must not keep the program from starting.
  await queue.file.storeAttachment(job).catch((error) => queue.logFailure('replaced_attachment_lost', error));
  if (job.receipt) {
    acknowledge(queue, job, job.receipt);
    return queue.save();
  }
  const isUnsent = job.state === 'queued' || job.state === 'failed';
  const isInDoubt = job.wasInDoubt || !isUnsent || (mayHaveLeft(stored) && !wasRefused(stored));
  if (hasChat) return park(queue, job, isInDoubt ? 'unknown' : 'failed');
  // Nobody can send it from here or look it up in its chat, so that all there is to do is to read and close it.
  Object.assign(job, { canResend: false, reason: isInDoubt ? unknownText : '账号或会话不存在' });
  await park(queue, job, 'failed');
}
