import type { Message } from '../../shared/types.ts';
import { ApiError } from '../api/request.ts';
import { type UnsentDraftStore, unsentDrafts } from './unsent-drafts.ts';

/** After these the message may have gone out. */
export const uncertainSendCodes = [
  'SEND_UNKNOWN',
  'SENT_BUT_NOT_RECORDED',
  'META_SEND_UNCERTAIN',
  'META_GRAPH_UNAVAILABLE',
  'SEND_PAUSED',
];

/** After these the server keeps the message, to be sent again from its queue. */
export const retainedSendCodes = [
  'SEND_RETAINED',
  'SEND_FAILED',
  'MESSAGE_ALREADY_FAILED',
  'META_SEND_REJECTED',
  'META_MEDIA_REJECTED',
];

/** A file on its way to the customer. */
export interface OutgoingAttachment {
  /** Also names the message that it becomes. */
  id: string;
  file: File;
  error?: string;
  /** The server keeps it: the next send asks its queue instead of uploading again. */
  retained?: boolean;
}

export interface OutgoingText {
  body: string;
  clientMessageId: string;
}

interface OutgoingSendState {
  items: readonly OutgoingAttachment[];
  inFlight: boolean;
  error: string | null;
  /**
   * Sent again unchanged, it goes out under the same id, so that the customer gets it once. The error is about it, until
   * the conversation shows it.
   */
  failedText?: (OutgoingText & { revision: number; isBack: boolean }) | undefined;
  uploadingId?: string | undefined;
}

const idle: OutgoingSendState = { items: [], inFlight: false, error: null };

interface Chat {
  account: string;
  state: OutgoingSendState;
  listeners: Set<() => void>;
}

/** What each conversation is sending. One conversation sends one thing at a time, whichever screen is shown. */
export class OutgoingSendStore {
  readonly #drafts: UnsentDraftStore;
  readonly #chats = new Map<string, Chat>();
  readonly #removedAccounts = new Set<string>();

  constructor(drafts: UnsentDraftStore) {
    this.#drafts = drafts;
  }

  /** The same object until something changes. */
  read(account: string, conversation: string): OutgoingSendState {
    return this.#chat(account, conversation).state;
  }

  setError(account: string, conversation: string, error: string | null): void {
    this.#change(account, conversation, { error });
  }

  updateItems(
    account: string,
    conversation: string,
    change: (items: readonly OutgoingAttachment[]) => readonly OutgoingAttachment[],
  ): void {
    this.#change(account, conversation, { items: change(this.read(account, conversation).items) });
  }

  /**
   * Takes a text out of the field again when it shows in the conversation after all: only its answer was lost, and with
   * a word changed it would go out as a second message. A text that is not in the field is told of there alone.
   */
  recognise(
    account: string,
    conversation: string,
    messages: readonly Pick<Message, 'clientMessageId' | 'status'>[],
  ): void {
    const { failedText } = this.read(account, conversation);
    const hasArrived = messages.some(
      ({ clientMessageId, status }) =>
        clientMessageId === failedText?.clientMessageId && !(failedText.isBack && status === 'failed'),
    );
    if (!failedText || !hasArrived) return;
    this.#drafts.replace(account, conversation, failedText.revision, '');
    this.#change(account, conversation, { error: null, failedText: undefined });
  }

  /** The listener hears of every change of the state; the result ends that. */
  subscribe(account: string, conversation: string, listener: () => void): () => void {
    const { listeners } = this.#chat(account, conversation);
    listeners.add(listener);
    return () => listeners.delete(listener);
  }

  /** Sends a text and empties the field at once. Says whether it tried. */
  async sendText(
    account: string,
    conversation: string,
    { body }: { body: string },
    handlers: { send: (text: OutgoingText) => Promise<unknown>; onSent: () => void },
  ): Promise<boolean> {
    const { items, inFlight, failedText } = this.read(account, conversation);
    if (this.#removedAccounts.has(account) || inFlight || items.length > 0 || !body.trim()) return false;

    const isRepeated =
      failedText?.body === body && failedText.revision === this.#drafts.revision(account, conversation);
    const clientMessageId = isRepeated ? failedText.clientMessageId : crypto.randomUUID();
    this.#change(account, conversation, { inFlight: true, error: null, failedText: undefined });
    this.#drafts.save(account, conversation, '');
    const emptied = this.#drafts.revision(account, conversation);
    const { outcome, error } = await resultOf(handlers.send({ body, clientMessageId }));
    if (outcome !== 'sent' && !this.#removedAccounts.has(account)) {
      // What was typed meanwhile is not overwritten, and what may have left is not offered again.
      const isBack = outcome === 'refused' && this.#drafts.replace(account, conversation, emptied, body);
      const revision = isBack ? this.#drafts.revision(account, conversation) : emptied;
      this.#change(account, conversation, { failedText: { body, clientMessageId, revision, isBack } });
    }
    this.#change(account, conversation, { inFlight: false, error });
    if (outcome === 'sent') handlers.onSent();
    return true;
  }

  /**
   * Sends the waiting files one after another, the text as caption of the first new one. The first failure stops the
   * rest. Says whether it tried.
   */
  async send(
    account: string,
    conversation: string,
    /** With the revision of the text field when the user pressed send. */
    { body, revision }: { body: string; revision: number },
    handlers: {
      send: (attachment: OutgoingAttachment, caption: string) => Promise<unknown>;
      retry: (jobId: string) => Promise<unknown>;
      onSent: () => void;
    },
  ): Promise<boolean> {
    const { items, inFlight } = this.read(account, conversation);
    if (this.#removedAccounts.has(account) || inFlight || items.length === 0) return false;

    const captioned = items.find(({ retained }) => !retained);
    this.#change(account, conversation, { inFlight: true, error: null });
    for (const attachment of items) {
      const { id, retained = false } = attachment;
      this.#change(account, conversation, { uploadingId: id });
      const { outcome, error } = await resultOf(
        retained
          ? handlers.retry(`${account}:${id}`)
          : handlers.send(attachment, attachment === captioned ? body : ''),
      );
      const failed = { error: error ?? '', retained: retained || outcome === 'retained' };
      const hasLeft = outcome === 'sent' || outcome === 'uncertain';
      this.#change(account, conversation, { error });
      this.updateItems(account, conversation, (current) =>
        hasLeft
          ? current.filter((item) => item.id !== id)
          : current.map((item) => (item.id === id ? { ...item, ...failed } : item)),
      );
      if (attachment === captioned && outcome !== 'refused') {
        this.#drafts.replace(account, conversation, revision, '');
      }
      if (hasLeft) handlers.onSent();
      if (outcome !== 'sent') break;
    }
    this.#change(account, conversation, { inFlight: false, uploadingId: undefined });
    return true;
  }

  /** Forgets what an account was about to send; a send that is still running changes nothing when it ends. */
  removeAccount(account: string): void {
    this.#removedAccounts.add(account);
    this.#drafts.removeAccount(account);
    for (const chat of this.#chats.values()) if (chat.account === account) setState(chat, idle);
  }

  #chat(account: string, conversation: string): Chat {
    const key = JSON.stringify([account, conversation]);
    const chat = this.#chats.get(key) ?? { account, state: idle, listeners: new Set() };
    this.#chats.set(key, chat);
    return chat;
  }

  #change(account: string, conversation: string, change: Partial<OutgoingSendState>): void {
    if (this.#removedAccounts.has(account)) return;
    const chat = this.#chat(account, conversation);
    setState(chat, { ...chat.state, ...change });
  }
}

function setState(chat: Chat, state: OutgoingSendState): void {
  chat.state = state;
  for (const listener of chat.listeners) listener();
}

type SendOutcome = 'sent' | 'uncertain' | 'retained' | 'refused';

/** Whether the message left, may have left, is kept by the server, or had nothing done with it. */
async function resultOf(sending: Promise<unknown>): Promise<{ outcome: SendOutcome; error: string | null }> {
  try {
    await sending;
    return { outcome: 'sent', error: null };
  } catch (error) {
    return { outcome: outcomeOf(error), error: (error instanceof Error && error.message) || '发送失败' };
  }
}

function outcomeOf(error: unknown): SendOutcome {
  if (!(error instanceof ApiError) || error.accepted === false) return 'refused';
  const { code = '' } = error;
  if (uncertainSendCodes.includes(code)) return 'uncertain';
  return retainedSendCodes.includes(code) ? 'retained' : 'refused';
}

export const outgoingSends = new OutgoingSendStore(unsentDrafts);
