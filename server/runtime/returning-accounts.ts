import type { Account } from '../../shared/types.ts';
import { errorTypeOf } from '../../tools/error-code.ts';
import type { AppConfig } from '../config.ts';
import type { Foundation } from './foundation.ts';

/** The accounts that are to be online by themselves, as they were when the last run ended. */
export async function returningAccounts({
  repository,
  config,
}: Pick<Foundation, 'repository' | 'config'>): Promise<Account[]> {
  const accounts = await repository.accountsOfAllOwners();
  const returning = accounts.filter((account) => comesBack(account, config));
  // One that was refused because another holds its number would take it from that one, with all that customers write.
  const holders = returning.filter(({ provider, status }) => provider !== 'demo' && status !== 'degraded');
  const isHeld = ({ phone }: Account) => phone && holders.some((holder) => holder.phone === phone);
  return returning.filter((account) => account.status !== 'degraded' || !isHeld(account));
}

function comesBack(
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
  for (const account of await returningAccounts({ repository, config })) {
    if (account.provider !== 'whatsapp_web' || account.ownerUserId !== owner) continue;
    // The account's status tells what came of it.
    whatsAppWeb.restart(account.id).catch(() => {});
  }
}
