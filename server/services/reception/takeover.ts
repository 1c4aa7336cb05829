import { randomUUID } from 'node:crypto';
import type { ReceptionJob } from '../../../shared/reception/reception-records.ts';
import type { Account } from '../../../shared/types.ts';
import type { ReceptionCore } from './core.ts';
import { clientMessageIdOf, withoutRun } from './job-keys.ts';

const RETRY_MS = 5000;
const CONNECTION_FAILED = '连接已断开，接待状态更新失败，请关闭 AI 接待并检查本地服务';

/** A person writes in the conversation. */
export async function humanIntent(
  core: ReceptionCore,
  accountId: string,
  conversationId: string,
): Promise<void> {
  core.fences.fence(conversationId);
  const owner = (await core.needs.repository.accountOfAnyOwner(accountId))?.ownerUserId;
  if (!owner) return;
  // Most messages are a person's: who has taken over already does so once.
  const state = await core.store.state(owner, conversationId);
  if (state?.paused && state.takenOver) return;
  await core.setPaused({ owner, conversationId }, true, '业务员已从手机或软件回复，AI 已暂停', {
    takenOver: true,
  });
}

const lostLogins: readonly Account['status'][] = ['logged_out', 'credential_invalid', 'unconfigured'];

/** Never fails. */
export async function accountDisconnected(core: ReceptionCore, accountId: string): Promise<void> {
  await settleReplies(core, accountId).catch((error) => core.halt(error, CONNECTION_FAILED));
}

/** A short loss of the connection only delays the replies; one that needs the owner hands them over. */
async function settleReplies(core: ReceptionCore, accountId: string): Promise<void> {
  const account = await core.needs.repository.accountOfAnyOwner(accountId);
  if (core.isStopped || !account?.ownerUserId || account.status === 'connected') return;
  const owner = account.ownerUserId;
  const jobs = (await core.store.activeJobs(owner)).filter((job) => job.accountId === accountId);
  for (const job of jobs) {
    const settled = lostLogins.includes(account.status)
      ? core.setPaused(job, true, 'WhatsApp 连接已断开，请重新连接后恢复此客户接待')
      : prepareLater(core, job, '等待 WhatsApp 重连后自动回复');
    await settled.catch((error) => core.contain(job, error, CONNECTION_FAILED));
  }
}

/** Has the reply looked at anew in a moment. A message that is leaving can't be held any more. */
export async function prepareLater(core: ReceptionCore, job: ReceptionJob, reason: string): Promise<void> {
  if (core.isStopped || job.status === 'dispatching' || core.dispatching.has(job.id)) return;
  core.fences.fence(job.conversationId);
  const now = core.needs.clock.now();
  const isWaiting = job.status === 'waiting' || job.status === 'retrying';
  const postponed = {
    ...job,
    status: 'retrying' as const,
    reason,
    dueAt: now + RETRY_MS,
    ...(!isWaiting && { waitingSince: new Date(now).toISOString(), ...withoutRun(job) }),
  };
  if (!(await core.moveJob(postponed, [job.status]))) return;
  await core.needs.queue.cancelReception(job.accountId, clientMessageIdOf(job));
}

/** While an account is being removed nothing is written for it. Ends when what was being written is there. */
export async function suspendAccount(
  core: ReceptionCore,
  accountId: string,
  conversations: readonly string[],
): Promise<void> {
  core.removedAccounts.add(accountId);
  for (const id of conversations) core.fences.fence(id);
  await Promise.all(conversations.map((id) => core.chains.settled(`conversation:${id}`)));
}

/** The removal was refused. What it has interrupted goes on, or waits for the login that it has cost. */
export function resumeAccount(core: ReceptionCore, accountId: string): Promise<void> {
  core.removedAccounts.delete(accountId);
  return accountDisconnected(core, accountId);
}

/** The account is gone. Asked again after a failure. */
export async function forgetAccount(core: ReceptionCore, owner: string, accountId: string): Promise<void> {
  await core.store.deleteOfAccount(owner, accountId);
  await core.chains.run(`owner:${owner}`, async () => {
    const settings = await core.store.settings(owner);
    const accountIds = settings.accountIds.filter((id) => id !== accountId);
    if (accountIds.length === settings.accountIds.length) return;
    core.fences.fenceOwner(owner);
    await core.store.saveSettings(owner, { ...settings, accountIds, revision: randomUUID() });
    await core.giveUpAll(owner, '账号已删除');
  });
}
