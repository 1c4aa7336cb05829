import type { ReceptionCore } from './core.ts';
import { isFromBefore } from './inbox.ts';
import { toConfirm } from './review-sign.ts';

/** Chats go by the time of their channel. */
const CLOCKS_DIFFER_MS = 24 * 60 * 60_000;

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
  for (const owner of await core.store.owners()) {
    // Settings that can't be read have their words wherever they are asked for, and end no start.
    await findUnheard(core, owner).catch((error) => core.warn(error));
  }
}

/**
 * What customers wrote while the last run ended may have been stored without anybody hearing of it: their chats get a sign.
 * Earlier versions stored one for a reply that waited, which may be long gone.
 */
async function findUnheard(core: ReceptionCore, owner: string): Promise<void> {
  const { enabled, accountIds, enabledAt } = await core.store.settings(owner);
  if (!enabled || !enabledAt) return;
  const since = new Date(Date.parse(enabledAt) - CLOCKS_DIFFER_MS).toISOString();
  const chats = new Set(await core.store.unreadChats(owner, accountIds, since));
  for (const { conversationId, paused, needsHuman, reason } of await core.store.states(owner)) {
    if (needsHuman && !paused) core.asking.add(conversationId);
    if (reason === toConfirm) chats.add(conversationId);
    else if (paused || needsHuman) chats.delete(conversationId);
  }
  for (const conversationId of chats) {
    const last = (await core.needs.repository.receptionMessages(conversationId, owner)).at(-1);
    await core.inChat({ owner, conversationId }, async (state) => {
      const isNews = last && !last.imported && !isFromBefore(last, enabledAt, state.resumeAt);
      if (state.needsHuman || isNews) await core.signUnanswered(owner, state);
    });
  }
}
