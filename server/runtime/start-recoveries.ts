import type { AppServices } from './build-services.ts';
import { sweepExpiredMedia } from './expired-media.ts';
import { connectLinkedAccounts } from './linked-accounts.ts';
import { resumeMetaAccounts } from './meta-accounts.ts';

/** Takes up what the last run left, before anybody is served. */
export async function startRecoveries(services: AppServices): Promise<void> {
  const { repository, removal, channels, queue, hub, config } = services;
  await removal.resumeCleanup();
  channels.setProtection(queue);
  await sweepExpiredMedia(services);

  const accounts = await repository.listAccounts();
  for (const { id, ownerUserId } of accounts) hub.registerAccountOwner(id, ownerUserId);
  await resumeMetaAccounts(services, accounts);
  const demoAccounts = accounts.filter(
    ({ provider, status }) => provider === 'demo' && status === 'connected' && config.enableDemoProvider,
  );
  await Promise.all(demoAccounts.map(({ id }) => channels.connect(id)));
  await connectLinkedAccounts(services);
}
