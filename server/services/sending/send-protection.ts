import type { SendQueueStatus } from '../../../shared/sending/send-queue-status.ts';
import type { Message } from '../../../shared/types.ts';
import type { OutgoingSend } from '../../providers/channel-provider.ts';
import type { QueueChannels, SendQueue } from '../../providers/provider-manager.ts';
import { beginAccountRemoval, forgetAccount } from './account-fence.ts';
import { admit } from './admission.ts';
import { close } from './close.ts';
import { drain } from './drain.ts';
import { takeReport } from './late-report.ts';
import { QueueState, type SendingNeeds } from './queue-state.ts';
import { type RetainedAction, releaseVerifiedNotSent, retry } from './retained-jobs.ts';
import { load } from './start-up.ts';
import { status } from './status.ts';
import { cancelReception, withdraw } from './withdrawal.ts';

/**
 * The one queue of outgoing messages. Every send is in its file before the channel is called, and one that may have
 * left is never sent again by itself.
 */
export class SendProtection implements SendQueue {
  readonly #queue: QueueState;
  #closing: Promise<void> | undefined;

  constructor(needs: SendingNeeds) {
    this.#queue = new QueueState(needs, drain);
  }

  /** To be called once, before anything else. */
  load(): Promise<void> {
    return load(this.#queue);
  }

  attach(channels: QueueChannels): void {
    const { jobs, lastSentAt, clock, passes } = this.#queue;
    this.#queue.channels = channels;
    // A page that lost the server can first call off what its user has changed since.
    for (const { command } of jobs) lastSentAt.set(command.conversationId, clock.now());
    passes.wake();
  }

  send(send: OutgoingSend): Promise<Message> {
    return admit(this.#queue, send);
  }

  status(owner: string): Promise<SendQueueStatus> {
    return status(this.#queue, owner);
  }

  takeReport(message: Message): Promise<void> {
    return takeReport(this.#queue, message);
  }

  /** Whether a message of the conversation is on its way or in doubt; a waiting one has no row yet. */
  hasPendingSend(conversationId: string): boolean {
    const { jobs, settling, retained } = this.#queue;
    return [...jobs, ...settling, ...retained].some(
      ({ command, state }) => command.conversationId === conversationId && state !== 'failed',
    );
  }

  retry(owner: string, id: string, action: RetainedAction = 'retry'): Promise<{ ok: true }> {
    return this.#queue.actions.run('queue', () => retry(this.#queue, owner, id, action));
  }

  withdraw(owner: string, accountId: string, clientMessageId: string): Promise<void> {
    return this.#queue.actions.run('queue', () => withdraw(this.#queue, owner, accountId, clientMessageId));
  }

  cancelReception(accountId: string, clientMessageId: string): Promise<void> {
    return this.#queue.actions.run('queue', () => cancelReception(this.#queue, accountId, clientMessageId));
  }

  releaseVerifiedNotSent(owner: string, accountId: string, clientMessageId: string): Promise<void> {
    return this.#queue.actions.run('queue', () =>
      releaseVerifiedNotSent(this.#queue, owner, accountId, clientMessageId),
    );
  }

  beginAccountRemoval(accountId: string): Promise<() => void> {
    return beginAccountRemoval(this.#queue, accountId);
  }

  forgetAccount(accountId: string): Promise<void> {
    return forgetAccount(this.#queue, accountId);
  }

  /** Waits for what is on its way, and saves the rest for the next start. */
  close(): Promise<void> {
    this.#closing ??= close(this.#queue);
    return this.#closing;
  }
}
