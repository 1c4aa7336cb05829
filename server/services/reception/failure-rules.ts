import { ZodError } from 'zod';
import { DomainError } from '../../../shared/domain-error.ts';
import { JobTaken, type ReceptionCore, ReplyOutdated, type Run } from './core.ts';
import { dispatchDecision } from './dispatch.ts';
import { fallback } from './fallback.ts';
import { withoutRun } from './job-keys.ts';
import { unansweredIds } from './unanswered.ts';

const MOST_ATTEMPTS = 3;

/** What a model may do better the next time. A wrong key or an empty purse stays so. */
const passing = new Set([
  'RECEPTION_UPSTREAM',
  'RECEPTION_REQUEST',
  'RECEPTION_TIMEOUT',
  'RECEPTION_RATE_LIMIT',
  'RECEPTION_FORMAT',
  'AI_RESPONSE_JSON',
  'AI_RESPONSE_EMPTY',
  'RECEPTION_TRUNCATED',
]);

/** Ends or repeats a run that has failed. The first rule that fits counts, and none sends anything a second time. */
export async function settleFailure(core: ReceptionCore, run: Run, error: unknown): Promise<void> {
  if (error instanceof JobTaken) return;
  const { job } = run;
  const code = codeOf(run, error);
  const isOutdated = code === 'RECEPTION_CANCELLED' || code === 'RECEPTION_OFFLINE';
  const isInterrupted = code === 'RECEPTION_OFFLINE' || run.fence.signal.aborted;
  if (!core.dispatching.has(job.id) && (isOutdated || isInterrupted)) {
    if (isInterrupted) run.job = { ...job, ...withoutRun(job) };
    const reason = isOutdated ? (error as DomainError).message : '人工接管或客户新消息已取消生成';
    await prepareAgain(core, run, reason);
    return;
  }
  if (await settleSent(core, run, '发送结果待核对，请人工检查，系统不会自动重发')) return;

  const attempt = job.attempt ?? 1;
  run.job = { ...job, errorCode: code };
  const mayPass = run.phase === 'model' && (error instanceof ZodError || passing.has(code));
  if (mayPass && attempt < MOST_ATTEMPTS && (await core.isValid(job))) {
    run.job.lastError = error instanceof ZodError ? '模型格式暂不可用' : (error as DomainError).message;
    return retry(core, run, `模型暂未完成，正在自动重试（${attempt}/2）`, 1000 * attempt);
  }
  const reason = reasonOf(run, error);
  if (run.phase === 'model' && run.context) {
    try {
      const settings = await core.store.settings(job.owner);
      const decision = fallback(run.context, settings, reason);
      return await dispatchDecision(core, run, run.context, settings, decision);
    } catch (failure) {
      if (failure instanceof ReplyOutdated) return settleFailure(core, run, failure);
      if (await settleSent(core, run, '转人工通知的发送结果待核对，系统不会重发')) return;
    }
  }
  await core.handOff(run.job, reason, run.job.summary);
}

/**
 * Has a reply written anew that no longer fits. Whoever has taken the chat over, or brings more to answer, ends the job;
 * that may be over or still to come. False when there will be no other reply, for the given reason.
 */
export async function prepareAgain(core: ReceptionCore, run: Run, reason: string): Promise<boolean> {
  const { job } = run;
  const messages = await core.needs.repository.receptionMessages(job.owner, job.conversationId);
  if (unansweredIds(messages, job).length === 0 || !(await core.isValid(job))) {
    await core.giveUp(job, reason);
    return false;
  }
  // Not for ever, while somebody tidies the catalogue.
  if ((job.attempt ?? 1) >= MOST_ATTEMPTS) {
    await core.handOff(job, '资料多次变化，请人工回复');
    return false;
  }
  const { outcome, messageId } = await core.outcomeOf(job);
  const isCalledOff = messageId && outcome === 'unsent';
  run.job = { ...job, reply: undefined, ...(isCalledOff && { calledOff: (job.calledOff ?? 0) + 1 }) };
  await retry(core, run, '资料或图片已变化，重新准备回复', 1000);
  return true;
}

function codeOf({ phase }: Run, error: unknown): string {
  if (error instanceof DomainError) return error.code;
  if (error instanceof ZodError && phase === 'model') return 'RECEPTION_FORMAT';
  return phase === 'context' ? 'RECEPTION_DATA' : 'RECEPTION_SEND';
}

function reasonOf({ phase }: Run, error: unknown): string {
  if (error instanceof DomainError) return error.message;
  if (phase === 'context') return '读取聊天或业务资料失败，请联系支持';
  if (phase === 'send') return 'AI 回复发送失败，请检查连接';
  return error instanceof ZodError ? '模型回复格式不符合接待要求' : 'AI 生成回复失败，请检查模型设置';
}

async function retry(core: ReceptionCore, { job }: Run, reason: string, delayMs: number): Promise<void> {
  await core.moveJob({ ...job, status: 'retrying', reason, dueAt: core.needs.clock.now() + delayMs });
}

/** False when the message has certainly not left. */
async function settleSent(core: ReceptionCore, { job }: Run, doubt: string): Promise<boolean> {
  const { outcome, messageId } = await core.outcomeOf(job);
  if (outcome === 'unsent') return false;
  if (outcome === 'uncertain') {
    await core.endForPerson({ ...job, status: 'uncertain', reason: doubt }, doubt);
    return true;
  }
  const sent = { ...job, reason: '已核实发送记录', messageId };
  if (!job.handoffAfterSend) await core.saveJob({ ...sent, status: 'sent' });
  else await core.endForPerson({ ...sent, status: 'handoff' }, job.handoffReason || '需要业务员确认');
  return true;
}
