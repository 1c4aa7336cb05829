import type { AppServices } from './build-services.ts';
import { sweepExpiredMedia } from './expired-media.ts';
import { comesBack, connectLater } from './returning-accounts.ts';

/** Takes up what the last run left, before anybody is served. */
export async function startRecoveries(services: AppServices): Promise<void> {
  const { repository, removal, channels, queue, hub, config } = services;
  await removal.resumeCleanup();
  const accounts = await repository.listAccounts();
  for (const { id, ownerUserId } of accounts) hub.registerAccountOwner(id, ownerUserId);
  const returning = accounts.filter((account) => comesBack(account, config));
  for (const { id, status, provider } of returning) {
    // Messages that wait to be sent go on waiting until their channel is there again.
    if (status === 'connected' && provider !== 'demo') await repository.updateAccountStatus(id, 'connecting');
  }
  channels.setProtection(queue);
  await sweepExpiredMedia(services);
  await recoverWebhooks(services);
  for (const account of returning) {
    if (account.provider === 'demo') await channels.connect(account.id);
    else connectLater(services, account);
  }
}

/** Handles what Meta had delivered when the last run ended. */
async function recoverWebhooks({ meta, logger }: AppServices): Promise<void> {
  const { processed, failed } = await meta.recoverPendingWebhookEvents();
  if (failed === 0) return;
  logger.warn({ processed, failed }, 'some Meta webhook events remain failed after startup recovery');
}
