import { DomainError } from '../../shared/domain-error.ts';
import type { Account, Message, Provider } from '../../shared/types.ts';
import type { Repository } from '../db/repository.ts';
import type {
  ChannelProvider,
  ContactSync,
  MediaContent,
  OutgoingSend,
  SendHooks,
  TemplateContent,
  TextContent,
} from './channel-provider.ts';
import { checkIntent, type ReceptionHooks, settleIntent } from './send-intent.ts';

/** The durable queue through which every send goes. */
export interface SendQueue {
  send(send: OutgoingSend): Promise<Message>;
  /** Gives the queue its way to the channels, and starts it. */
  attach(channels: QueueChannels): void;
  close(): Promise<void>;
}

export interface QueueChannels {
  send(send: OutgoingSend, hooks: SendHooks): Promise<Message>;
  /** The message as its channel confirms it; null when the channel cannot tell. */
  findSent(accountId: string, providerMessageId: string): Promise<Message | null>;
}

interface ManagerNeeds {
  repository: Repository;
  providers: Record<Provider, ChannelProvider>;
  demoProviderEnabled: boolean;
  /** Switches WhatsApp Web off. */
  officialOnly: boolean;
}

/** The one way to the channels: finds the provider of an account, and brings every send into the queue. */
export class ProviderManager {
  readonly #needs: ManagerNeeds;
  #reception: ReceptionHooks | undefined;
  #queue: SendQueue | undefined;

  constructor(needs: ManagerNeeds) {
    this.#needs = needs;
  }

  /** AI reception sends through this manager, so it can only join later. */
  setReception(reception: ReceptionHooks): void {
    this.#reception = reception;
  }

  /** From here on every send goes through the queue. */
  setProtection(queue: SendQueue): void {
    this.#queue = queue;
    queue.attach({
      send: (send, hooks) => this.#dispatch(send, hooks),
      findSent: async (accountId, providerMessageId) => {
        const provider = await this.forAccount(accountId);
        return (await provider.findSentMessage?.(accountId, providerMessageId)) ?? null;
      },
    });
  }

  /** The provider for everything that uses the channel; one that is switched off refuses. */
  async forAccount(accountId: string): Promise<ChannelProvider> {
    const { provider } = await this.#account(accountId);
    if (provider === 'demo' && !this.#needs.demoProviderEnabled) {
      const message = 'Demo Provider is disabled in this environment';
      throw new DomainError('DEMO_PROVIDER_DISABLED', 403, message);
    }
    if (provider === 'whatsapp_web' && this.#needs.officialOnly) {
      throw unofficial(
        'WhatsApp Web is disabled because this runtime accepts official WhatsApp channels only',
      );
    }
    return this.forProvider(provider);
  }

  forProvider(name: Provider): ChannelProvider {
    return this.#needs.providers[name];
  }

  async connect(accountId: string): Promise<void> {
    const provider = await this.forAccount(accountId);
    await provider.connect(accountId);
  }

  /** Works for a channel that is switched off too: its accounts can still be logged out and removed. */
  async disconnect(accountId: string, logout = true): Promise<void> {
    const { provider } = await this.#account(accountId);
    await this.forProvider(provider).disconnect(accountId, logout);
  }

  /** For a send that takes work to prepare: what its channel would refuse for sure is refused before that. */
  async requireFreeWords(accountId: string, conversationId: string): Promise<void> {
    const provider = await this.forAccount(accountId);
    await provider.requireFreeWords?.(conversationId);
  }

  sendMessage(command: TextContent): Promise<Message> {
    return this.#send({ kind: 'text', command });
  }

  sendMedia(command: MediaContent): Promise<Message> {
    return this.#send({ kind: 'media', command });
  }

  sendTemplateMessage(command: TemplateContent): Promise<Message> {
    return this.#send({ kind: 'template', command });
  }

  async revokeMessage(accountId: string, messageId: string): Promise<Message> {
    const { provider } = await this.#account(accountId);
    const channel = this.forProvider(provider);
    if (!channel.revokeMessage) {
      throw new DomainError('REVOKE_PROVIDER_UNSUPPORTED', 409, '消息撤回当前仅支持 WhatsApp Web 免费通道');
    }
    if (this.#needs.officialOnly) throw unofficial('WhatsApp Web is disabled in this runtime');
    return channel.revokeMessage(accountId, messageId);
  }

  async syncContacts(accountId: string): Promise<ContactSync> {
    const provider = await this.forAccount(accountId);
    return provider.syncContacts(accountId);
  }

  async resolveContactAddress(accountId: string, phone: string): Promise<string | null> {
    const provider = await this.forAccount(accountId);
    return provider.resolveContactAddress(accountId, phone);
  }

  activeConnectionCount(): number {
    const providers = Object.values(this.#needs.providers);
    return providers.reduce((count, provider) => count + provider.activeConnectionCount(), 0);
  }

  /** The queue stops first: it still needs the channels for what is on its way. */
  async shutdown(): Promise<void> {
    try {
      await this.#queue?.close();
    } finally {
      const providers = Object.values(this.#needs.providers);
      await Promise.all(providers.map(async (provider) => provider.shutdown()));
    }
  }

  async #send(send: OutgoingSend): Promise<Message> {
    const { repository } = this.#needs;
    const { accountId } = send.command;
    await settleIntent(repository, this.#reception, send);
    if (send.kind === 'template' && (await this.#account(accountId)).provider !== 'meta') {
      throw templatesUnsupported();
    }
    const provider = await this.forAccount(accountId);
    return this.#queue ? this.#queue.send(send) : callProvider(provider, send, {});
  }

  /** One send whose turn has come. Minutes may have passed since it was asked for, so all is checked again. */
  async #dispatch(send: OutgoingSend, hooks: SendHooks): Promise<Message> {
    const provider = await this.forAccount(send.command.accountId);
    const prepareReceptionSend = await checkIntent(this.#needs.repository, this.#reception, send);
    return callProvider(provider, send, { ...hooks, prepareReceptionSend });
  }

  async #account(accountId: string): Promise<Account> {
    const account = await this.#needs.repository.accountOfAnyOwner(accountId);
    if (!account) throw new DomainError('ACCOUNT_NOT_FOUND', 404, 'Account not found');
    return account;
  }
}

function callProvider(provider: ChannelProvider, send: OutgoingSend, hooks: SendHooks): Promise<Message> {
  switch (send.kind) {
    case 'text':
      return provider.sendMessage({ ...send.command, ...hooks });
    case 'media':
      return provider.sendMedia({ ...send.command, ...hooks });
    case 'template':
      if (!provider.sendTemplateMessage) throw templatesUnsupported();
      return provider.sendTemplateMessage({ ...send.command, ...hooks });
  }
}

function templatesUnsupported(): DomainError {
  const message = 'Approved template messages are only available for Meta accounts';
  return new DomainError('TEMPLATE_PROVIDER_UNSUPPORTED', 409, message);
}

function unofficial(message: string): DomainError {
  return new DomainError('UNOFFICIAL_PROVIDER_DISABLED', 403, message);
}
