import { isE164PhoneNumber, type Message } from '../../shared/types.ts';
import type {
  ChannelProvider,
  ContactSync,
  MediaCommand,
  TemplateCommand,
  TextCommand,
} from './channel-provider.ts';
import { MetaChannel, type MetaNeeds } from './meta/channel.ts';
import { connect, disconnect } from './meta/connect.ts';
import { requireServiceWindow, sendMedia, sendMessage, sendTemplateMessage } from './meta/outgoing.ts';
import {
  handleWebhook,
  lookAgain,
  recoverPendingWebhookEvents,
  verifyWebhookSubscription,
} from './meta/webhook-events.ts';

/** WhatsApp Business numbers: the system asks Meta's Graph API, and Meta calls its webhooks. No connection stays open. */
export class MetaProvider implements ChannelProvider {
  readonly #channel: MetaChannel;

  constructor(needs: MetaNeeds) {
    this.#channel = new MetaChannel(needs);
  }

  connect(accountId: string): Promise<void> {
    return connect(this.#channel, accountId);
  }

  disconnect(accountId: string): Promise<void> {
    return disconnect(this.#channel, accountId);
  }

  sendMessage(command: TextCommand): Promise<Message> {
    return sendMessage(this.#channel, command);
  }

  requireFreeWords(conversationId: string): Promise<void> {
    return requireServiceWindow(this.#channel, conversationId);
  }

  sendTemplateMessage(command: TemplateCommand): Promise<Message> {
    return sendTemplateMessage(this.#channel, command);
  }

  sendMedia(command: MediaCommand): Promise<Message> {
    return sendMedia(this.#channel, command);
  }

  async syncContacts(accountId: string): Promise<ContactSync> {
    const { repository, publish } = this.#channel.needs;
    await this.#channel.account(accountId);
    const { length: count } = await repository.contactsOfAnyOwner(accountId);
    const note =
      'Meta standard Cloud API does not expose a full address book; this count only includes known interactions, manual contacts, and CRM imports.';
    publish('contact.sync.progress', accountId, { status: 'completed', count, note });
    return { count, note };
  }

  async resolveContactAddress(accountId: string, phone: string): Promise<string | null> {
    await this.#channel.account(accountId);
    return isE164PhoneNumber(phone) ? phone.slice(1) : null;
  }

  verifyWebhookSubscription(webhookKey: string, mode: string, verifyToken: string): Promise<boolean> {
    return verifyWebhookSubscription(this.#channel, webhookKey, mode, verifyToken);
  }

  handleWebhook(webhookKey: string, signature: string | undefined, body: Buffer): Promise<void> {
    return handleWebhook(this.#channel, webhookKey, signature, body);
  }

  recoverPendingWebhookEvents(given: { isAlone: boolean }): Promise<{ processed: number; failed: number }> {
    lookAgain(this.#channel);
    return recoverPendingWebhookEvents(this.#channel, given);
  }

  activeConnectionCount(): number {
    return this.#channel.connected.size;
  }

  shutdown(): void {
    const { closing, connected, connectionEpochs, pendingSends } = this.#channel;
    closing.abort();
    for (const records of [connected, connectionEpochs, pendingSends]) records.clear();
  }
}
