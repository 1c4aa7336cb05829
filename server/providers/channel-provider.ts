import type { Message } from '../../shared/types.ts';
import type { NewMessage } from '../db/messages/message-accounting.ts';

/** What every channel can do. Those that lack an operation leave it out. */
export interface ChannelProvider {
  connect(accountId: string): Promise<void>;
  /** A logout also ends what the channel itself keeps of the login. */
  disconnect(accountId: string, logout: boolean): Promise<void>;
  sendMessage(command: TextCommand): Promise<Message>;
  sendMedia(command: MediaCommand): Promise<Message>;
  /** Refuses a chat in which the channel takes nothing now, or nothing but approved templates. */
  requireFreeWords?(conversationId: string): Promise<void>;
  sendTemplateMessage?(command: TemplateCommand): Promise<Message>;
  revokeMessage?(accountId: string, messageId: string): Promise<Message>;
  /** The message as the channel confirms it, for a send whose answer was lost. */
  findSentMessage?(accountId: string, providerMessageId: string): Promise<Message | null>;
  syncContacts(accountId: string): Promise<ContactSync>;
  /** The channel's address of a phone number, or null when it has none. */
  resolveContactAddress(accountId: string, phone: string): Promise<string | null>;
  activeConnectionCount(): number;
  shutdown(): void | Promise<void>;
}

export interface ContactSync {
  count: number;
  note?: string;
}

interface SendTarget {
  accountId: string;
  conversationId: string;
  /**
   * Names one send of the account, however often it is asked for. "reception-" and the id of a reception job,
   * "autochat-" and the id of a draft, or the id of a trade document; anything else was sent by a person.
   */
  clientMessageId: string;
  /** The reply draft whose text this is. */
  aiDraftRunId?: string | undefined;
  /** The job of AI reception that answers here. */
  receptionJobId?: string | undefined;
  /** The auto-chat draft that a person has confirmed. */
  manualDraftId?: string | undefined;
}

export interface TextContent extends SendTarget {
  body: string;
}

export interface MediaContent extends SendTarget {
  kind: 'image' | 'video' | 'file';
  fileName: string;
  mimeType: string;
  buffer: Buffer;
  caption: string;
}

export interface TemplateContent extends SendTarget {
  templateName: string;
  languageCode: string;
  bodyParameters: string[];
}

/** What the channel calls while it sends; never stored. */
export interface SendHooks {
  /** Takes the channel's answer before the message's row changes. */
  onReceipt?: ((receipt: ProviderReceipt) => Promise<void>) | undefined;
  /**
   * The last check of an automatic reply. The function it gives throws when a person has taken over; it is called
   * right before the remote request, with no waiting in between.
   */
  prepareReceptionSend?: (() => Promise<() => void>) | undefined;
}

export type TextCommand = TextContent & SendHooks;
export type MediaCommand = MediaContent & SendHooks;
export type TemplateCommand = TemplateContent & SendHooks;
export type SendCommand = TextCommand | MediaCommand | TemplateCommand;

/** What is to be sent, of any kind. */
export type OutgoingSend =
  | { kind: 'text'; command: TextContent }
  | { kind: 'media'; command: MediaContent }
  | { kind: 'template'; command: TemplateContent };

/** What a channel puts into the row of a message that it sends. */
export type MessageContent = Pick<
  NewMessage,
  'body' | 'messageType' | 'sourceLanguage' | 'media' | 'providerMessageId'
>;

/** The proof that a channel took a message. */
export interface ProviderReceipt {
  /** The message as it stands with this receipt. */
  message: Message;
  /** Empty when the proof is a row without one. */
  providerMessageId: string;
  acknowledgedAt: string;
}
