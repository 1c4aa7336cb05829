import type { Account } from '../../shared/types.ts';
import { errorTypeOf } from '../../tools/error-code.ts';
import type { ChannelProvider } from '../providers/channel-provider.ts';
import type { AppServices } from './build-services.ts';

type LinkedAccountNeeds = Pick<AppServices, 'config' | 'repository' | 'logger' | 'whatsAppWeb'>;

/** Brings the linked numbers back online. Nobody waits for them: the network may be away. */
export async function connectLinkedAccounts(needs: LinkedAccountNeeds): Promise<void> {
  for (const account of await linkedAccounts(needs)) connectLater(needs, needs.whatsAppWeb, account);
}

/** Connects without waiting. What goes wrong is for the log; the account's status tells the user. */
export function connectLater(
  { logger }: Pick<AppServices, 'logger'>,
  channel: Pick<ChannelProvider, 'connect'>,
  { id: accountId, provider }: Account,
): void {
  channel.connect(accountId).catch((error: unknown) => {
    logger.warn({ accountId, provider, errorType: errorTypeOf(error) }, 'provider restore failed');
  });
}

/** Lets an owner's linked numbers take a new way through the network. */
export async function reconnectLinkedAccounts(needs: LinkedAccountNeeds, owner: string): Promise<void> {
  for (const { id } of await linkedAccounts(needs, owner)) {
    // The account's status tells what came of it.
    needs.whatsAppWeb.restart(id).catch(() => {});
  }
}

async function linkedAccounts(
  { config, repository }: LinkedAccountNeeds,
  owner?: string,
): Promise<Account[]> {
  if (config.officialOnly) return [];
  const accounts = await repository.listAccounts(owner);
  return accounts.filter(
    ({ provider, status }) => provider === 'whatsapp_web' && !['unconfigured', 'logged_out'].includes(status),
  );
}
