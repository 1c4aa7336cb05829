import { DomainError } from '../../../shared/domain-error.ts';
import type { Account, Message } from '../../../shared/types.ts';
import { type Clock, systemClock } from '../../../tools/clock.ts';
import { TaskChains } from '../../../tools/task-chains.ts';
import type { MetaCredentialSecret } from '../../db/accounts/meta-credentials.ts';
import type { NetworkProxyService } from '../../network/proxy-service.ts';
import type { EncryptionService } from '../../security/encryption.ts';
import type { ChannelServices } from '../channel-services.ts';

export interface MetaNeeds extends ChannelServices {
  encryption: Pick<EncryptionService, 'encrypt' | 'decrypt'>;
  network: Pick<NetworkProxyService, 'metaInit'>;
  /** Without an address of its own, the official Graph API is asked. */
  config: { metaGraphBaseUrl: string | undefined };
  clock?: Clock;
}

/** What the accounts of the channel share. The rules stand in the files beside this one. */
export class MetaChannel {
  readonly needs: MetaNeeds;
  readonly clock: Clock;
  /** The accounts whose last connect succeeded. */
  readonly connected = new Set<string>();
  /** Counts the connects and disconnects of each account: only the latest may write. */
  readonly connectionEpochs = new Map<string, number>();
  readonly statusWrites = new TaskChains();
  readonly inbound = new TaskChains();
  /** The sends under way, by account and client message id. */
  readonly pendingSends = new Map<string, Promise<Message>>();
  /** Aborted when the server stops. */
  readonly closing = new AbortController();

  constructor(needs: MetaNeeds) {
    this.needs = needs;
    this.clock = needs.clock ?? systemClock;
  }

  async account(accountId: string): Promise<Account> {
    const account = await this.needs.repository.accountOfAnyOwner(accountId);
    if (account?.provider !== 'meta') {
      throw new DomainError('META_ACCOUNT_NOT_FOUND', 404, 'Meta account not found');
    }
    return account;
  }
}

/** Whether messages may come and go. A number that connects again, as at every start of the server, stays open. */
export function isOpen({ status }: Account, { sendingEnabled }: MetaCredentialSecret): boolean {
  return sendingEnabled && (status === 'connected' || status === 'connecting');
}
