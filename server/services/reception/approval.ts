import { DomainError } from '../../../shared/domain-error.ts';
import { confirmedSend } from '../../../shared/messages/send-state.ts';
import type { ReceptionJob } from '../../../shared/reception/reception-records.ts';
import { mayHaveLeft } from '../../providers/send-outcome.ts';
import type { ReceptionCore, Run } from './core.ts';
import { buildReceptionContext } from './decision/context.ts';
import type { ReceptionDecision } from './decision/model-decision.ts';
import { dispatchDecision } from './dispatch.ts';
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
    try {
      await sendApproved(core, run);
    } finally {
      core.dispatching.delete(id);
      run.fence.end();
    }
    const settled = (await core.store.job(owner, id)) ?? run.job;
    if (settled.status === 'cancelled') throw outdated();
    return settled;
  });
}

async function sendApproved(core: ReceptionCore, run: Run): Promise<void> {
  const { job } = run;
  const context = await buildReceptionContext(core.needs, job);
  const settings = await core.store.settings(job.owner);
  if (!(await core.isValid(job)) || context.contextHash !== job.contextHash) {
    await core.cancel(job, '对话、资料、授权或开关已改变，请等待客户新消息');
    throw outdated();
  }
  try {
    await core.advance(run, {
      reviewed: true,
      reviewedAt: new Date(core.needs.clock.now()).toISOString(),
      reviewedReplyHash: reviewHash(job),
    });
    await dispatchDecision(core, run, context, settings, decisionOf(job));
    if (run.job.messageId) await pause(core, job, '业务员已确认发送，客户由人工接管');
  } catch (error) {
    await settle(core, run.job);
    throw error;
  }
}

const outdated = () => new DomainError('RECEPTION_CANCELLED', 409, '回复已过时，禁止确认发送');

function decisionOf(job: ReceptionJob): ReceptionDecision {
  return {
    action: job.handoffAfterSend ? 'handoff' : 'reply',
    reply: job.reply ?? '',
    summary: job.summary || '待核实',
    reason: job.handoffReason ?? '',
    sources: job.sources ?? [],
    commercial: job.commercial,
    needsHuman: job.needsHuman ?? false,
    imageProductId: job.media?.productId,
    selectedProductId: job.selectedProductId,
  };
}

/** Nobody confirms the same reply twice: after a failure a person writes to the customer. */
async function settle(core: ReceptionCore, job: ReceptionJob): Promise<void> {
  const message = await core.sentMessage(job);
  const isInDoubt = core.dispatching.has(job.id) || mayHaveLeft(message);
  let [status, reason]: [ReceptionJob['status'], string] = ['failed', '确认发送未完成'];
  if (isInDoubt) [status, reason] = ['uncertain', '发送结果未知，请人工核实，禁止重发'];
  if (confirmedSend(message)) [status, reason] = ['sent', '已核实发送记录'];
  const outcome = { ...job, status, reason, ...(message && { messageId: message.id }) };
  // A reply that was called off stays so; one that may have left is never hidden.
  if (status === 'failed') await core.moveJob(outcome);
  else await core.saveJob(outcome);
  await pause(core, job, reason);
}

function pause(core: ReceptionCore, { owner, conversationId }: ReceptionJob, reason: string) {
  return core.setPaused(owner, conversationId, true, reason);
}
