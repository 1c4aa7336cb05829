import type { Account } from '../../shared/types.ts';
import { errorTypeOf } from '../../tools/error-code.ts';
import type { AppConfig } from '../config.ts';
import type { Foundation } from './foundation.ts';

/** Whether the account is to be online by itself, as it was when the last run ended. */
export function comesBack(
  { provider, status }: Account,
  { officialOnly, enableDemoProvider }: Pick<AppConfig, 'officialOnly' | 'enableDemoProvider'>,
): boolean {
  switch (provider) {
    case 'whatsapp_web':
      return !officialOnly && !['unconfigured', 'logged_out'].includes(status);
    case 'meta':
      return ['connected', 'connecting'].includes(status);
    case 'demo':
      return enableDemoProvider && status === 'connected';
  }
}

/** Connects without waiting: the network may be away. The account's status tells the user what comes of it. */
export function connectLater(
  { channels, logger }: Pick<Foundation, 'channels' | 'logger'>,
  { id: accountId, provider }: Account,
): void {
  channels.connect(accountId).catch((error: unknown) => {
    logger.warn({ accountId, provider, errorType: errorTypeOf(error) }, 'provider restore failed');
  });
}

/** Lets an owner's linked numbers take a new way through the network. */
export async function reconnectLinkedAccounts(
  { config, repository, whatsAppWeb }: Pick<Foundation, 'config' | 'repository' | 'whatsAppWeb'>,
  owner: string,
): Promise<void> {
  for (const account of await repository.listAccounts(owner)) {
    if (account.provider !== 'whatsapp_web' || !comesBack(account, config)) continue;
    // The account's status tells what came of it.
    whatsAppWeb.restart(account.id).catch(() => {});
  }
}
