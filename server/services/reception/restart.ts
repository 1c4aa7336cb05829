import type { ReceptionCore } from './core.ts';

const reasons = {
  sent: '已核实发送记录',
  uncertain: '上次发送结果待核对，请人工检查',
  unsent: '软件重启取消未发出的旧回复，请等待客户新消息',
};

/**
 * Ends what the last run of the program left. Nothing is taken up again: a reply may have gone out. That also ends what
 * another server on the same database is preparing, since nobody can tell it from what a dead one has left.
 */
export async function settleAfterRestart(core: ReceptionCore): Promise<void> {
  for (const job of await core.store.unsettledJobs()) {
    const { outcome, messageId } = await core.outcomeOf(job);
    const reason = reasons[outcome];
    if (outcome === 'unsent') {
      await core.giveUp({ ...job, messageId }, reason);
      continue;
    }
    const ended = { ...job, status: outcome, reason, messageId };
    // Whoever confirmed a reply has taken the customer over, and a reply may have promised a person.
    const isForPerson = outcome === 'uncertain' || job.reviewed || job.handoffAfterSend;
    if (isForPerson) await core.endForPerson(ended, reason);
    else await core.saveJob(ended);
  }
}
