import type { ConnectionInfo, Message } from '../../shared/types.ts';
import type { ChannelProvider, ContactSync, MediaCommand, TextCommand } from './channel-provider.ts';
import { connectionCancelled } from './whatsapp-web/connection-status.ts';
import type { HistoryRequested } from './whatsapp-web/history-requests.ts';
import type { PairingCode } from './whatsapp-web/login.ts';
import { type Session, Sessions, type WhatsAppWebNeeds } from './whatsapp-web/sessions.ts';

/**
 * WhatsApp numbers linked like a browser: each account is one more device of its user's phone. The client library takes a
 * moment to load, so whatever needs it is loaded when the first account does.
 */
export class WhatsAppWebProvider implements ChannelProvider {
  readonly #sessions: Sessions;
  #closing: Promise<void> | undefined;

  constructor(needs: WhatsAppWebNeeds) {
    this.#sessions = new Sessions(needs);
  }

  async connect(accountId: string): Promise<void> {
    const { connect } = await import('./whatsapp-web/connection.ts');
    return connect(this.#session(accountId));
  }

  async disconnect(accountId: string, logout: boolean): Promise<void> {
    const { disconnect } = await import('./whatsapp-web/connection.ts');
    return disconnect(this.#session(accountId), logout);
  }

  /** Connects anew, for a new code or by a new way through the network. */
  async restart(accountId: string): Promise<void> {
    const { restart } = await import('./whatsapp-web/login.ts');
    return restart(this.#session(accountId));
  }

  async pauseLogin(accountId: string, retryOnly = false): Promise<void> {
    const { pauseLogin } = await import('./whatsapp-web/login-window.ts');
    return pauseLogin(this.#session(accountId), retryOnly);
  }

  async requestPairingCode(accountId: string, phone: string): Promise<PairingCode> {
    const { requestPairingCode } = await import('./whatsapp-web/login.ts');
    return requestPairingCode(this.#session(accountId), phone);
  }

  /** What the page shows of the account's login, if there has been any since the start. */
  connectionInfo(accountId: string): ConnectionInfo | undefined {
    return this.#sessions.all.get(accountId)?.info;
  }

  async sendMessage(command: TextCommand): Promise<Message> {
    const { sendMessage } = await import('./whatsapp-web/outgoing.ts');
    return sendMessage(this.#session(command.accountId), command);
  }

  async sendMedia(command: MediaCommand): Promise<Message> {
    const { sendMedia } = await import('./whatsapp-web/outgoing.ts');
    return sendMedia(this.#session(command.accountId), command);
  }

  /** While the account is locked for first messages, no quotation is drawn for one. */
  async requireFreeWords(conversationId: string): Promise<void> {
    const conversation = await this.#sessions.needs.repository.conversationOfAnyOwner(conversationId);
    if (!conversation) return;
    const { requireOpenChat } = await import('./whatsapp-web/outgoing.ts');
    return requireOpenChat(this.#session(conversation.accountId), conversation);
  }

  async revokeMessage(accountId: string, messageId: string): Promise<Message> {
    const { revokeMessage } = await import('./whatsapp-web/outgoing.ts');
    return revokeMessage(this.#session(accountId), messageId);
  }

  async recoverMedia(accountId: string, messageId: string): Promise<void> {
    const { recoverMedia } = await import('./whatsapp-web/media.ts');
    return recoverMedia(this.#session(accountId), messageId);
  }

  async syncContacts(accountId: string): Promise<ContactSync> {
    const { syncContacts } = await import('./whatsapp-web/contacts.ts');
    return syncContacts(this.#session(accountId));
  }

  async resolveContactAddress(accountId: string, phone: string): Promise<string | null> {
    const { resolveContactAddress } = await import('./whatsapp-web/contacts.ts');
    return resolveContactAddress(this.#session(accountId), phone);
  }

  /** Has the picture of a contact looked up whose chat is opened. Does nothing for accounts that are not online. */
  async cacheConversationAvatar(accountId: string, jid: string): Promise<void> {
    if (!this.#sessions.all.get(accountId)?.isConnected) return;
    const { queuePictures } = await import('./whatsapp-web/contacts.ts');
    queuePictures(this.#session(accountId), [jid]);
  }

  async requestInitialHistory(accountId: string): Promise<HistoryRequested> {
    const { requestInitialHistory } = await import('./whatsapp-web/history-requests.ts');
    return requestInitialHistory(this.#session(accountId));
  }

  async requestEarlierHistory(accountId: string, conversationId: string): Promise<HistoryRequested> {
    const { requestEarlierHistory } = await import('./whatsapp-web/history-requests.ts');
    return requestEarlierHistory(this.#session(accountId), conversationId);
  }

  activeConnectionCount(): number {
    return [...this.#sessions.all.values()].filter(({ isConnected }) => isConnected).length;
  }

  /** To be called after the account's logout, before its records go. */
  async settleForAccountRemoval(accountId: string): Promise<void> {
    if (!this.#sessions.all.has(accountId)) return;
    const { settleForRemoval } = await import('./whatsapp-web/connection.ts');
    return settleForRemoval(this.#session(accountId));
  }

  shutdown(): Promise<void> {
    this.#closing ??= this.#close();
    return this.#closing;
  }

  async #close(): Promise<void> {
    const { closing, all, direct, needs } = this.#sessions;
    closing.abort(connectionCancelled());
    if (all.size > 0) {
      const { endAll } = await import('./whatsapp-web/connection.ts');
      await endAll(this.#sessions);
    }
    await needs.history.close();
    await needs.avatars.close();
    await direct.destroy();
  }

  #session(accountId: string): Session {
    return this.#sessions.of(accountId);
  }
}
