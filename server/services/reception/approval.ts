import { DomainError } from '../../../shared/domain-error.ts';
import type { ReceptionJob } from '../../../shared/reception/reception-records.ts';
import { JobTaken, type ReceptionCore, ReplyOutdated, type Run } from './core.ts';
import { buildReceptionContext } from './decision/context.ts';
import { decisionOf, dispatchDecision } from './dispatch.ts';
import { prepareAgain } from './failure-rules.ts';
import { reviewHash } from './job-keys.ts';

/**
 * A person has read the reply and wants it sent as it stands; `reply` is what stood before them. Gives the job as it is
 * then.
 */
export function approveReview(
  core: ReceptionCore,
  owner: string,
  id: string,
  reply?: string,
): Promise<ReceptionJob> {
  return core.chains.run(`review:${id}`, async () => {
    const job = await core.store.job(owner, id);
    if (job?.status !== 'review') {
      throw new DomainError('RECEPTION_REVIEW', 409, '待确认回复不存在或已经失效');
    }
    if (reply !== undefined && reply !== job.reply) {
      throw new DomainError('RECEPTION_REVIEW', 409, '回复内容已更新，请重新核对后确认');
    }
    const run: Run = { job, phase: 'send', fence: core.fences.begin(owner, job.conversationId) };
    let failure: unknown;
    try {
      await sendApproved(core, run);
    } catch (error) {
      failure = await settle(core, run, error);
    } finally {
      run.fence.end();
    }
    core.dispatching.delete(id);
    if (failure) throw failure;
    const settled = (await core.store.job(owner, id)) ?? run.job;
    if (settled.status === 'cancelled') throw new ReplyOutdated();
    return settled;
  });
}

async function sendApproved(core: ReceptionCore, run: Run): Promise<void> {
  const { job } = run;
  const context = await buildReceptionContext(core.needs, job);
  const settings = await core.store.settings(job.owner);
  if (context.contextHash !== job.contextHash) throw new ReplyOutdated();
  await core.advance(run, {
    reviewed: true,
    reviewedAt: new Date(core.needs.clock.now()).toISOString(),
    reviewedReplyHash: reviewHash(job),
  });
  await dispatchDecision(core, run, context, settings, decisionOf(job));
}

/**
 * Gives what the user is told. Nobody confirms the same reply twice: one that was outdated is written anew, and after any
 * other failure a person writes to the customer.
 */
async function settle(core: ReceptionCore, run: Run, error: unknown): Promise<unknown> {
  if (error instanceof JobTaken) return error;
  const { outcome, messageId } = await core.outcomeOf(run.job);
  // Also when the last check before the send has found it: that comes back through the queue.
  const code = error instanceof DomainError ? error.code : undefined;
  if (outcome === 'unsent' && (code === 'RECEPTION_CANCELLED' || code === 'RECEPTION_OFFLINE')) {
    // However often it was written before, and however long ago: this time a person waits for it.
    const waitingSince = new Date(core.needs.clock.now()).toISOString();
    run.job = { ...run.job, attempt: 0, waitingSince };
    const isRewritten = await prepareAgain(core, run, '对话、资料、授权或开关已改变，请等待客户新消息');
    if (code === 'RECEPTION_OFFLINE') return error;
    return new ReplyOutdated(isRewritten ? beingRewritten : undefined);
  }
  const [status, reason] = endings[outcome];
  await core.endForPerson({ ...run.job, status, reason, messageId }, reason);
  return error;
}

const beingRewritten = '回复已过时，禁止确认发送。系统会按最新资料重新准备，请核对新回复后再确认';

const endings = {
  sent: ['sent', '已核实发送记录'],
  uncertain: ['uncertain', '发送结果未知，请人工核实，禁止重发'],
  unsent: ['failed', '确认发送未完成'],
} as const;
