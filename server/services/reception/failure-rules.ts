import { ZodError } from 'zod';
import { DomainError } from '../../../shared/domain-error.ts';
import { confirmedSend } from '../../../shared/messages/send-state.ts';
import { mayHaveLeft } from '../../providers/send-outcome.ts';
import { JobTaken, type ReceptionCore, type Run } from './core.ts';
import { dispatchDecision } from './dispatch.ts';
import { fallback } from './fallback.ts';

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
  const stored = await core.store.job(job.owner, job.id);
  const isLeaving = () => core.dispatching.has(job.id);
  if (!isLeaving() && (!stored || stored.status === 'cancelled' || stored.status === 'handoff')) return;

  const code = codeOf(run, error);
  const attempt = job.attempt ?? 1;
  const mayRetry = async () => attempt < MOST_ATTEMPTS && (await core.isValid(job));
  if (code === 'RECEPTION_CANCELLED' || code === 'RECEPTION_OFFLINE') {
    const isChanged = code === 'RECEPTION_CANCELLED' && !run.fence.signal.aborted;
    if (isChanged && (await mayRetry())) return retry(core, run, '资料或图片已变化，重新准备回复', 1000);
    return core.cancel(job, (error as DomainError).message);
  }
  if (run.fence.signal.aborted && !isLeaving()) return core.cancel(job, '人工接管或客户新消息已取消生成');
  if (await settleSent(core, run, '发送结果待核对，请人工检查，系统不会自动重发')) return;

  run.job = { ...job, errorCode: code };
  if (run.phase === 'model' && (error instanceof ZodError || passing.has(code)) && (await mayRetry())) {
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
      if (failure instanceof JobTaken) return;
      if (await settleSent(core, run, '转人工通知的发送结果待核对，系统不会重发')) return;
    }
  }
  await core.handOff(run.job, reason, run.job.summary);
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
  const { owner, conversationId, handoffAfterSend, handoffReason } = job;
  const message = await core.sentMessage(job);
  if (message && confirmedSend(message)) {
    const status = handoffAfterSend ? 'handoff' : 'sent';
    await core.saveJob({ ...job, status, reason: '已核实发送记录', messageId: message.id });
    if (handoffAfterSend) {
      await core.setPaused(owner, conversationId, true, handoffReason || '需要业务员确认');
    }
    return true;
  }
  if (!core.dispatching.has(job.id) && !mayHaveLeft(message)) return false;
  await core.saveJob({ ...job, status: 'uncertain', reason: doubt });
  await core.setPaused(owner, conversationId, true, doubt);
  return true;
}
