import { randomUUID } from 'node:crypto';
import type { Account } from '../../../shared/types.ts';
import type { ReceptionCore } from './core.ts';

const RETRY_MS = 5000;
const takenOver = '业务员已从手机或软件回复，AI 已暂停';

/** A person writes in the conversation. */
export async function humanIntent(
  core: ReceptionCore,
  accountId: string,
  conversationId: string,
): Promise<void> {
  core.fences.fence(conversationId);
  const owner = (await core.needs.repository.getAccount(accountId))?.ownerUserId;
  if (!owner) return;
  // Most messages are a person's: who has taken over already does so once.
  const state = await core.store.state(owner, conversationId);
  if (state?.paused && state.reason === takenOver) return;
  await core.setPaused(owner, conversationId, true, takenOver);
}

const lostLogins: readonly Account['status'][] = ['logged_out', 'credential_invalid', 'unconfigured'];

/** A short loss of the connection only delays the replies; one that needs the owner hands them over. */
export async function accountDisconnected(core: ReceptionCore, accountId: string): Promise<void> {
  const account = await core.needs.repository.getAccount(accountId);
  if (!account?.ownerUserId || account.status === 'connected') return;
  const owner = account.ownerUserId;
  const jobs = (await core.store.activeJobs(owner)).filter((job) => job.accountId === accountId);
  for (const conversationId of new Set(jobs.map((job) => job.conversationId))) {
    if (lostLogins.includes(account.status)) {
      await core.setPaused(owner, conversationId, true, 'WhatsApp 连接已断开，请重新连接后恢复此客户接待');
    } else {
      await postpone(core, owner, conversationId);
    }
  }
}

async function postpone(core: ReceptionCore, owner: string, conversationId: string): Promise<void> {
  const job = (await core.store.activeJobs(owner, conversationId)).find(
    ({ id, status }) => status !== 'dispatching' && !core.dispatching.has(id),
  );
  if (!job) return;
  core.fences.fence(conversationId);
  await core.cancelJobs(owner, '等待 WhatsApp 重新连接', conversationId);
  await core.running.get(conversationId);
  await core.chains.run(`conversation:${conversationId}`, async () => {
    const settings = await core.store.settings(owner);
    const state = await core.stateOf(owner, conversationId);
    const newest = (await core.needs.repository.receptionMessages(conversationId, owner)).at(-1);
    const isStillWanted =
      settings.enabled &&
      settings.revision === job.settingsRevision &&
      !state.paused &&
      state.revision === job.conversationRevision &&
      newest !== undefined &&
      job.messageIds.includes(newest.id);
    if (!isStillWanted) return;
    const dueAt = core.needs.clock.now() + RETRY_MS;
    await core.moveJob({ ...job, status: 'retrying', reason: '等待 WhatsApp 重连后自动回复', dueAt }, [
      'cancelled',
    ]);
  });
}

/** From the first line on nothing is written for the account any more. */
export async function forgetAccount(core: ReceptionCore, owner: string, accountId: string): Promise<void> {
  core.removedAccounts.add(accountId);
  core.fences.fenceOwner(owner);
  await core.cancelJobs(owner, '账号已删除');
  await core.chains.run(`owner:${owner}`, async () => {
    const settings = await core.store.settings(owner);
    const accountIds = settings.accountIds.filter((id) => id !== accountId);
    // An owner who never saved any keeps the defaults.
    if (settings.revision !== 'initial') {
      await core.store.saveSettings(owner, { ...settings, accountIds, revision: randomUUID() });
    }
  });
  await core.store.deleteOfAccount(owner, accountId);
}
