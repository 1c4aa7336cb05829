import { confirmedSend } from '../../../shared/messages/send-state.ts';
import type { ReceptionJob } from '../../../shared/reception/reception-records.ts';
import { mayHaveLeft } from '../../providers/send-outcome.ts';
import type { ReceptionCore } from './core.ts';

const reasons = {
  sent: '已核实发送记录',
  uncertain: '上次发送结果待核对，请人工检查',
  cancelled: '软件重启取消未发出的旧回复，请等待客户新消息',
};

/**
 * Ends what the last run of the program left. Nothing is taken up again: a reply may have gone out. That also ends what
 * another server on the same database is preparing, since nobody can tell it from what a dead one has left.
 */
export async function settleAfterRestart(core: ReceptionCore): Promise<void> {
  for (const job of await core.store.unsettledJobs()) {
    const message = await core.sentMessage(job);
    const status = outcomeOf(job, message);
    await core.saveJob({ ...job, status, reason: reasons[status], messageId: message?.id });
    const { owner, conversationId } = job;
    if (status === 'uncertain' && (await core.store.chat(owner, conversationId))) {
      await core.setPaused(owner, conversationId, true, reasons.uncertain);
    }
  }
}

function outcomeOf(
  { status }: ReceptionJob,
  message: Awaited<ReturnType<ReceptionCore['sentMessage']>>,
): keyof typeof reasons {
  if (confirmedSend(message)) return 'sent';
  return status === 'dispatching' || mayHaveLeft(message) ? 'uncertain' : 'cancelled';
}
