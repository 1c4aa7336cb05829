import { randomUUID } from 'node:crypto';
import { detectLanguage } from '../../shared/translation/detect-language.ts';
import { type Account, isE164PhoneNumber, type Message } from '../../shared/types.ts';
import type {
  ChannelProvider,
  ContactSync,
  MediaCommand,
  MessageContent,
  SendCommand,
  TextCommand,
} from './channel-provider.ts';
import type { ChannelServices } from './channel-services.ts';
import { receiveMessage } from './receive-message.ts';
import { notConnected, targetConversation } from './send-once.ts';
import { alreadySent } from './send-outcome.ts';

/** A channel that never leaves this machine: what is sent counts as delivered, and the user plays the customers. */
export class DemoProvider implements ChannelProvider {
  readonly #services: ChannelServices;
  readonly #connected = new Set<string>();

  constructor(services: ChannelServices) {
    this.#services = services;
  }

  async connect(accountId: string): Promise<void> {
    const { repository, publish } = this.#services;
    const stored = await repository.accountOfAnyOwner(accountId);
    if (!stored) throw new Error('Account not found');
    this.#connected.add(accountId);
    const account = await repository.updateAccountStatus(accountId, 'connected', { phone: stored.phone });
    publish('account.connection.changed', accountId, account);
  }

  async disconnect(accountId: string): Promise<void> {
    const { repository, publish } = this.#services;
    this.#connected.delete(accountId);
    const account = await repository.updateAccountStatus(accountId, 'logged_out');
    publish('account.connection.changed', accountId, account);
  }

  sendMessage(command: TextCommand): Promise<Message> {
    const { body } = command;
    return this.#deliver(command, {
      providerMessageId: `demo-out-${randomUUID()}`,
      body,
      sourceLanguage: detectLanguage(body),
    });
  }

  sendMedia(command: MediaCommand): Promise<Message> {
    const { kind, fileName, mimeType, buffer } = command;
    const caption = command.caption.trim();
    return this.#deliver(command, {
      providerMessageId: `demo-media-${randomUUID()}`,
      messageType: kind,
      body: caption || fileName,
      sourceLanguage: caption ? detectLanguage(caption) : null,
      media: { fileName, mimeType, sizeBytes: buffer.length },
    });
  }

  async #deliver(command: SendCommand, content: MessageContent): Promise<Message> {
    const { repository, publish } = this.#services;
    const { accountId, conversationId, clientMessageId } = command;
    const account = await repository.accountOfAnyOwner(accountId);
    if (account?.status !== 'connected') throw notConnected();
    await targetConversation(repository, command);
    const sent = alreadySent(await repository.findMessageByIdempotency(accountId, null, clientMessageId));
    if (sent) return sent;

    // Storing is sending here, so the last check comes before it.
    const fence = await command.prepareReceptionSend?.();
    fence?.();
    const message = await repository.createMessage({
      ...content,
      accountId,
      conversationId,
      clientMessageId,
      direction: 'outbound',
      status: 'delivered',
    });
    publish('message.accepted', accountId, message);
    publish('message.status.changed', accountId, message);
    return message;
  }

  async syncContacts(accountId: string): Promise<ContactSync> {
    const { repository, publish } = this.#services;
    const { length: count } = await repository.contactsOfAnyOwner(accountId);
    publish('contact.sync.progress', accountId, { status: 'completed', count });
    return { count };
  }

  async resolveContactAddress(accountId: string, phone: string): Promise<string | null> {
    await this.#demoAccount(accountId);
    return isE164PhoneNumber(phone) ? contactAddress(phone) : null;
  }

  /** A message as if the customer with that phone had written it. */
  async simulateInbound(input: {
    accountId: string;
    displayName: string;
    phone: string;
    body: string;
  }): Promise<Message> {
    const { accountId, displayName, phone, body } = input;
    const account = await this.#demoAccount(accountId);
    if (!isE164PhoneNumber(phone)) throw new Error('Invalid E.164 phone number');
    const sender = { providerContactId: contactAddress(phone), profileName: displayName, phone };
    return receiveMessage(this.#services, account, sender, {
      providerMessageId: `demo-in-${randomUUID()}`,
      body,
      sourceLanguage: detectLanguage(body),
    });
  }

  activeConnectionCount(): number {
    return this.#connected.size;
  }

  shutdown(): void {
    this.#connected.clear();
  }

  async #demoAccount(accountId: string): Promise<Account> {
    const account = await this.#services.repository.accountOfAnyOwner(accountId);
    if (account?.provider !== 'demo') throw new Error('Demo account not found');
    return account;
  }
}

/** The form in which WhatsApp Web names a contact. */
function contactAddress(phone: string): string {
  return `${phone.slice(1)}@s.whatsapp.net`;
}
