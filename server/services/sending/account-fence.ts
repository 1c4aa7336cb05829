import { DomainError } from '../../../shared/domain-error.ts';
import { endsWithin } from '../../../tools/clock.ts';
import type { QueueState } from './queue-state.ts';

const PASS_LIMIT_MS = 10_000;

/** Keeps everything of the account from being sent, until the function it gives is called. */
export async function beginAccountRemoval(queue: QueueState, accountId: string): Promise<() => void> {
  if (queue.removedAccounts.has(accountId)) throw new DomainError('ACCOUNT_DELETE_BUSY', 409, '账号正在删除');
  queue.removedAccounts.add(accountId);
  const release = () => {
    queue.removedAccounts.delete(accountId);
  };
  try {
    await queue.actionsSettled();
    const isOnItsWay = [...queue.jobs, ...queue.settling].some(
      ({ command, state }) => command.accountId === accountId && state !== 'queued',
    );
    if (isOnItsWay) {
      throw new DomainError('ACCOUNT_SENDING', 409, '此账号正在发送或补记发送结果，请稍后再删除');
    }
    if (!(await endsWithin(queue.clock, PASS_LIMIT_MS, queue.passes.settled()))) {
      throw new DomainError('ACCOUNT_DELETE_BUSY', 409, '发送服务正在处理其他请求，请稍后重试删除');
    }
    return release;
  } catch (error) {
    release();
    throw error;
  }
}

/** Drops all that the queue holds of an account whose records are gone. */
export async function forgetAccount(queue: QueueState, accountId: string): Promise<void> {
  const jobs = [...queue.jobs, ...queue.retained].filter(({ command }) => command.accountId === accountId);
  for (const job of jobs) {
    queue.remove(job);
    queue.lastSentAt.delete(job.command.conversationId);
    queue.lastVerifiedAt.delete(job.id);
    queue.answer(job, new DomainError('ACCOUNT_REMOVED', 410, '本机账号已删除，待发送消息已取消'));
  }
  queue.history = queue.history.filter((entry) => entry.accountId !== accountId);
  await queue.save();
}
