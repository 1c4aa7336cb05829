import { confirmedSend, mayHaveLeft } from '../../../shared/messages/send-state.ts';
import type { Message } from '../../../shared/types.ts';
import type { MediaContent } from '../../providers/channel-provider.ts';
import { wasRefused } from '../../providers/send-outcome.ts';
import { acknowledge, recordRetained, retain } from './accounting.ts';
import { documentBlocked } from './dispatch.ts';
import type { QueueState } from './queue-state.ts';
import { takeReplacedSends } from './replaced-sends.ts';
import { jobId, type RetainedState, receiptOf, type SendJob } from './send-job.ts';

/** Takes up the queue where the last process left it. Nothing that may have left is ever queued again. */
export async function load(queue: QueueState): Promise<void> {
  const { jobs, failed, history, ...legacy } = await queue.file.read();
  queue.jobs = jobs;
  queue.retained = failed;
  queue.history = history;
  queue.legacy = legacy;
  for (const { conversationId, time } of history) {
    queue.lastSentAt.set(conversationId, Math.max(time, queue.lastSentAt.get(conversationId) ?? 0));
  }
  await adoptMessages(queue);
  await reconcile(queue);
  await takeReplacedSends(queue);
}

/** Messages that were to leave and that the file does not know come back as jobs. */
async function adoptMessages(queue: QueueState): Promise<void> {
  const { repository } = queue.needs;
  const accounts = await repository.accountsOfAllOwners();
  const owners = new Map(accounts.map(({ id, ownerUserId }) => [id, ownerUserId ?? '']));
  const known = new Set([...queue.jobs, ...queue.retained].map(({ id }) => id));
  for (const message of await repository.listUnsettledSends()) {
    if (!known.has(jobId(message))) queue.retained.push(adopt(message, owners.get(message.accountId) ?? ''));
  }
}

/** A job made of a message's row, which does not hold all that was to be sent. */
export function adopt(message: Message, owner: string): SendJob {
  const { accountId, conversationId, messageType, body, media, createdAt } = message;
  const target = { accountId, conversationId, clientMessageId: message.clientMessageId ?? '' };
  const state = message.status === 'failed' ? 'failed' : 'unknown';
  const facts = { id: jobId(message), owner, createdAt, state } as const;
  if (messageType === 'text') {
    const command = { ...target, body };
    // The row holds a description of the template, which must not reach the customer.
    const isTemplate = /^\[(Meta )?模板\] /.test(body);
    return { ...facts, kind: 'text', command, canResend: !isTemplate };
  }
  const command: MediaContent = {
    ...target,
    kind: messageType === 'image' || messageType === 'video' ? messageType : 'file',
    fileName: media?.fileName ?? '附件',
    mimeType: media?.mimeType ?? 'application/octet-stream',
    buffer: Buffer.alloc(0),
    caption: body,
  };
  return {
    ...facts,
    kind: 'media',
    command,
    canResend: false,
    reason: '原版本未保留附件，请核对后重新选择文件',
  };
}

/** The rows know what happened after the file was written. */
async function reconcile(queue: QueueState): Promise<void> {
  const jobs = [...queue.jobs, ...queue.retained];
  const messages = await queue.needs.repository.findSends(jobs.map(({ command }) => command));
  const stored = new Map(messages.map((message) => [jobId(message), message]));
  const changed: [SendJob, RetainedState][] = [];
  for (const job of jobs) {
    const message = stored.get(job.id) ?? null;
    if (job.receipt) acknowledge(queue, job, job.receipt);
    else if (message && confirmedSend(message))
      acknowledge(queue, job, receiptOf(message, queue.clock.now()));
    // Earlier versions kept what the user had withdrawn while it was in doubt.
    else if (message?.revokedAt) queue.remove(job);
    else {
      const state = await retainedState(queue, job, message);
      if (!state) continue;
      retain(queue, job, state);
      if (message?.status !== state) changed.push([job, state]);
    }
  }
  await queue.save();
  for (const [job, state] of changed) await recordRetained(queue, job, state);
}

async function retainedState(queue: QueueState, job: SendJob, message: Message | null) {
  if (wasRefused(message)) return job.wasInDoubt ? 'unknown' : 'failed';
  if (job.state === 'queued' && (await documentBlocked(queue, job))) return 'unknown';
  if (job.state === 'sending' || mayHaveLeft(message)) return 'unknown';
  const hasLostAttachment = job.state === 'queued' && job.canResend === false;
  return message?.status === 'failed' || hasLostAttachment ? 'failed' : undefined;
}
