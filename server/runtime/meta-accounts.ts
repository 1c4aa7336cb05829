import type { Account } from '../../shared/types.ts';
import type { AppServices } from './build-services.ts';
import { connectLater } from './linked-accounts.ts';

/** Handles what Meta had delivered when the last run ended, then brings its accounts back online. */
export async function resumeMetaAccounts(
  services: Pick<AppServices, 'meta' | 'logger'>,
  accounts: Account[],
): Promise<void> {
  const { meta, logger } = services;
  const { processed, failed } = await meta.recoverPendingWebhookEvents();
  if (failed > 0) {
    const warning = 'some Meta webhook events remain failed after startup recovery';
    logger.warn({ processed, failed }, warning);
  }
  // An account is "connecting" when the last run ended before Meta had answered.
  const online = accounts.filter(
    ({ provider, status }) => provider === 'meta' && ['connected', 'connecting'].includes(status),
  );
  for (const account of online) connectLater(services, meta, account);
}
