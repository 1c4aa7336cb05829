import type { Account } from '../../../shared/types.ts';
import { metaWebhookRoutes } from '../../routes/accounts/meta-webhooks.ts';
import { demoRoutes } from '../../routes/demo.ts';
import type { Feature } from '../feature.ts';
import type { Foundation } from '../foundation.ts';
import { connectLater, returningAccounts } from '../returning-accounts.ts';

/** From its start on messages leave and come in. */
export function channelsFeature(base: Foundation): Feature {
  const { channels, queue, demoProviderEnabled } = base;
  return {
    name: 'channels',
    routes: {
      '/api/webhooks/meta': metaWebhookRoutes(base),
      ...(demoProviderEnabled && { '/api/v1': demoRoutes(base) }),
    },
    async start() {
      const returning = await returningAccounts(base);
      await showConnecting(base, returning);
      channels.setProtection(queue);
      await recoverWebhooks(base);
      for (const account of returning) {
        if (account.provider === 'demo') await channels.connect(account.id);
        else connectLater(base, account);
      }
    },
    stop: () => queue.close(),
    // The queue gives what is on its way 15 s.
    stopLimitMs: 20_000,
    close: () => channels.shutdown(),
  };
}

/** Messages that wait to be sent go on waiting until their channel is there again. */
async function showConnecting({ repository }: Foundation, returning: Account[]): Promise<void> {
  for (const { id, status, provider } of returning) {
    if (status === 'connected' && provider !== 'demo') await repository.updateAccountStatus(id, 'connecting');
  }
}

/** Handles what Meta had delivered when the last run ended. */
async function recoverWebhooks({ meta, logger, database }: Foundation): Promise<void> {
  const { processed, failed } = await meta.recoverPendingWebhookEvents({
    isAlone: database.kind === 'embedded',
  });
  if (failed === 0) return;
  logger.warn({ processed, failed }, 'some Meta webhook events remain failed after startup recovery');
}
