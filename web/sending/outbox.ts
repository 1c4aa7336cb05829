import type { AnswerLanguage } from '../../shared/translation/languages.ts';
import type { Message } from '../../shared/types.ts';
import { tryStorage } from '../browser-storage.ts';
import { characterChosen } from './character-chosen.ts';
import type { ChatName, ChatStorage } from './chat-storage.ts';
import {
  callOff,
  deliver,
  type FailedDelivery,
  type OutgoingAttachment,
  type OutgoingMessage,
  withdraw,
} from './deliver.ts';
import { dismissReplaced, showSent } from './show-sent.ts';

const CAPTION_LIMIT = 2000;
const ASK_AGAIN_MS = 500;

export interface OutboxState {
  /** Stands in the field. */
  text: string;
  /** Stand under the field: still to be sent, or back because they did not leave. */
  attachments: readonly OutgoingAttachment[];
  /** What the user has sent, oldest first. That one is on its way; each of the others waits until the one before left. */
  line: readonly OutgoingMessage[];
  error: string | null;
  /** Ids of what the user has changed or removed since it was sent: the server may still have it. */
  unwanted: readonly string[];
  /** The run whose draft stands in the field, edited or not. */
  aiDraftRunId?: string | undefined;
  /** What that draft is written in, whatever is chosen for the next one. */
  draftLanguage?: AnswerLanguage | undefined;
  /** The last message that did not simply leave. The error is about it, until the conversation shows it. */
  stopped?: StoppedMessage | undefined;
  /** The text whose translation the user asked for last: Enter alone never sends its original. */
  translation?: WantedTranslation | undefined;
}

export interface WantedTranslation {
  text: string;
  targetLanguage: AnswerLanguage;
  providerId: string;
}

interface StoppedMessage extends OutgoingMessage {
  /**
   * Its words stand at the head of the field as they were. A text that is sent from there keeps its name: perhaps only its
   * answer was lost.
   */
  isBack: boolean;
}

export interface OutboxStorage {
  texts: ChatStorage;
  sends: ChatStorage;
}

/**
 * What the user writes and sends in one conversation, until it has left. Messages leave one after another. The first
 * that doesn't comes back, and all that wait behind it: the user decides anew.
 */
export class Outbox {
  readonly #chat: ChatName;
  readonly #storage: OutboxStorage;
  readonly #listeners = new Set<() => void>();
  #state: OutboxState;
  #isSending = false;
  #isCallingOff = false;
  /** Came back, and the user sent them once more. A reload forgets that: it is no decision of the user's. */
  readonly #sentAgain = new Set<string>();
  /** What stands here is to leave in place of these, which could still be sent as they were from the notices. */
  readonly #replaced = new Set<string>();

  constructor(chat: ChatName, storage: OutboxStorage) {
    this.#chat = chat;
    this.#storage = storage;
    this.#state = afterReload(storage.texts.read(chat), storage.sends.read(chat));
  }

  /** The same object until something changes. */
  readonly read = (): OutboxState => this.#state;

  /** The listener hears of every change; the result ends that. */
  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  };

  type(text: string): void {
    const { stopped } = this.#state;
    const isTouched = stopped?.isBack && textBehind(text, stopped) === undefined;
    if (isTouched) this.callOff(stopped.id);
    // Words alone don't take the place of a file.
    if (isTouched && !stopped.attachment) this.#replaced.add(stopped.id);
    this.#change({
      text,
      ...(isTouched && { stopped: { ...stopped, isBack: false } }),
      ...(!text.trim() && { aiDraftRunId: undefined }),
    });
  }

  /** Puts a text behind what is being written; one that a model drafted comes with its run. */
  insert(text: string, aiDraftRunId?: string, draftLanguage?: AnswerLanguage): void {
    this.type(joinLines(this.#state.text.replace(/\n$/, ''), text));
    if (aiDraftRunId) this.#change({ aiDraftRunId, draftLanguage });
  }

  /** From here on the text is the user's own. */
  forgetDraft(): void {
    this.#change({ aiDraftRunId: undefined });
  }

  /** Puts a text in the place of what is being written. */
  rewrite(text: string): void {
    const end = this.#state.text.length - textInWriting(this.#state).length;
    this.type(this.#state.text.slice(0, end) + text);
  }

  /** Nothing once the user has said what goes out. */
  wantTranslation(translation: WantedTranslation | undefined): void {
    this.#change({ translation });
  }

  attach(files: readonly File[], error: string | null): void {
    const added = files.map((file) => ({ id: crypto.randomUUID(), file }));
    this.#change({ attachments: [...this.#state.attachments, ...added], error });
  }

  /** Removes a file, also one that was sent and still waits for its turn. */
  async remove({ id, error }: OutgoingAttachment): Promise<void> {
    const [first] = this.#state.line;
    try {
      if (first?.id === id) await withdraw(this.#chat, id);
      else if (error) this.callOff(id);
      this.#change({ error: null });
      this.#takeOut(id);
    } catch (error) {
      this.refuse((error as Error).message);
    }
  }

  /** The words of the file stay with the user. */
  #takeOut(id: string): void {
    const { text, attachments, line } = this.#state;
    const caption = line.find((message) => message.id === id)?.body;
    if (caption) this.#change({ text: joinLines(caption, text) });
    this.#change({
      attachments: attachments.filter((attachment) => attachment.id !== id),
      line: line.filter((message) => message.id !== id),
    });
  }

  refuse(error: string): void {
    this.#change({ error });
  }

  /** What was changed or removed must not leave as it was, also when the server comes back only later. */
  callOff(id: string): void {
    this.#change({ unwanted: [...this.#state.unwanted, id] });
    this.#callOffUnwanted();
  }

  async #callOffUnwanted(): Promise<void> {
    if (this.#isCallingOff) return;
    this.#isCallingOff = true;
    for (let [id] = this.#state.unwanted; id; [id] = this.#state.unwanted) {
      try {
        this.#noteCalledOff(id, await callOff(this.#chat, id));
        showSent(this.#chat, id, { outcome: 'called off' });
      } catch {
        await new Promise((resolve) => setTimeout(resolve, ASK_AGAIN_MS));
      }
    }
    this.#isCallingOff = false;
  }

  /** A file that will not leave as it was goes out as a new message. */
  #noteCalledOff(id: string, isCalledOff: boolean): void {
    const { attachments, line, unwanted } = this.#state;
    this.#change({ unwanted: unwanted.filter((other) => other !== id) });
    if (!isCalledOff) return;
    if ([...attachments, ...line].some((item) => item.id === id)) this.#replaced.add(id);
    const newId = crypto.randomUUID();
    const renewed = (item: OutgoingAttachment) => (item.id === id ? { id: newId, file: item.file } : item);
    this.#change({
      error: null,
      attachments: attachments.map(renewed),
      line: line.map((message) =>
        message.id === id && message.attachment
          ? { ...message, id: newId, attachment: renewed(message.attachment) }
          : message,
      ),
    });
  }

  /** Sends the files and the text, which is the caption of the first new file. */
  send(): void {
    const { attachments, line, aiDraftRunId } = this.#state;
    const { again, written } = partsOf(this.#state);
    const body = written.trim();
    const captioned = attachments.find(({ retained }) => !retained);
    if (captioned && body.length > CAPTION_LIMIT) {
      this.refuse(`附件说明不能超过 ${CAPTION_LIMIT} 字`);
      return;
    }
    const sentAt = new Date().toISOString();
    const isOfAgain = again !== undefined && again.aiDraftRunId === aiDraftRunId;
    const source = aiDraftRunId === undefined ? {} : { aiDraftRunId };
    const words = { body, ...(!isOfAgain && source) };
    const added: OutgoingMessage[] = attachments.map((attachment) => ({
      id: attachment.id,
      ...(attachment === captioned ? words : { body: '' }),
      attachment,
      sentAt,
    }));
    if (body && !captioned) added.push({ id: crypto.randomUUID(), ...words, sentAt });
    if (again) added.unshift({ id: again.id, body: again.body, ...(isOfAgain && source), sentAt });
    for (const { id, attachment } of added) {
      if (id === again?.id || attachment?.error) this.#sentAgain.add(id);
    }
    this.#change({
      text: '',
      attachments: [],
      line: [...line, ...added],
      error: null,
      stopped: undefined,
      aiDraftRunId: undefined,
    });
    this.resume();
  }

  /** Sees off what is in the line, also what was there before the window was loaded anew. */
  async resume(): Promise<void> {
    this.#callOffUnwanted();
    if (this.#isSending) return;
    this.#isSending = true;
    window.addEventListener('beforeunload', this.#keepFiles);
    for (let [message] = this.#state.line; message; [message] = this.#state.line) {
      const { id, body, attachment } = message;
      const delivery = await deliver(this.#chat, message, {
        isSentAgain: this.#sentAgain.has(id),
        isChanged: this.#state.unwanted.includes(id) || (attachment?.sentWith ?? body) !== body,
      });
      if (delivery.outcome !== 'sent') await characterChosen();
      // Its account may have been removed meanwhile.
      if (!this.#state.line.includes(message)) continue;
      showSent(this.#chat, id, delivery);
      if (delivery.outcome === 'sent') this.#leave(message);
      else if (delivery.outcome === 'withdrawn') this.#takeOut(id);
      else if (delivery.outcome === 'called off') this.#noteCalledOff(id, true);
      else this.#stop(delivery);
    }
    this.#isSending = false;
    window.removeEventListener('beforeunload', this.#keepFiles);
  }

  #leave(message: OutgoingMessage): void {
    const { text, line } = this.#state;
    dismissReplaced(this.#chat, this.#replaced);
    this.#replaced.clear();
    this.#change({ line: line.slice(1), text: joinLines(unsaidWords(message), text) });
  }

  /** They would be gone with the window. */
  readonly #keepFiles = (event: BeforeUnloadEvent): void => {
    if (this.#state.line.some(({ attachment }) => attachment)) event.preventDefault();
  };

  /** Brings back what has not left, before what was typed since. */
  #stop({ outcome, error }: FailedDelivery): void {
    const { text, attachments, line } = this.#state;
    const [first, ...waiting] = line;
    if (!first) return;
    const { attachment } = first;
    const isBack = outcome === 'refused';
    const retained = outcome === 'retained' || attachment?.retained === true;
    const sentWith = attachment?.sentWith ?? first.body;
    const failed =
      attachment && outcome !== 'uncertain' ? [{ ...attachment, error, retained, sentWith }] : [];
    const back = isBack ? line : waiting;
    const drafted = back.find((message) => message.aiDraftRunId);
    const words = waiting.map(({ body }) => body);
    this.#change({
      aiDraftRunId: this.#state.aiDraftRunId ?? drafted?.aiDraftRunId,
      text: joinLines(isBack ? first.body : unsaidWords(first), ...words, text),
      attachments: [...failed, ...waiting.flatMap((message) => message.attachment ?? []), ...attachments],
      line: [],
      error,
      stopped:
        !attachment || outcome === 'uncertain' || (isBack && first.body)
          ? { ...first, body: sentWith, isBack }
          : undefined,
    });
  }

  /**
   * Takes out of the field and from under it what the conversation shows after all: only its answer was lost, or it was
   * sent from the notices. With a word changed it would go out as a second message.
   */
  recognise(messages: readonly Pick<Message, 'clientMessageId' | 'status'>[]): void {
    const { text, attachments, stopped } = this.#state;
    if (!stopped && attachments.length === 0) return;
    const statusOf = (id: string) =>
      messages.findLast(({ clientMessageId }) => clientMessageId === id)?.status;
    // A refusal can be here before the conversation has heard of it: one that waits or is being sent may have failed by now.
    const isOpen = [undefined, 'failed', 'queued', 'sending'];
    const hasArrived = ({ id }: { id: string }) => !isOpen.includes(statusOf(id));
    if (attachments.some(hasArrived)) {
      this.#change({ attachments: attachments.filter((item) => !hasArrived(item)), error: null });
    }
    if (stopped?.isBack && hasArrived(stopped)) {
      this.#change({ text: textBehind(text, stopped) ?? text, error: null, stopped: undefined });
    } else if (stopped && !stopped.isBack && statusOf(stopped.id)) {
      this.#change({ error: null, stopped: undefined });
    }
  }

  /** Forgets everything; a send that is still running changes nothing when it ends. */
  clear(): void {
    this.#change({
      text: '',
      attachments: [],
      line: [],
      error: null,
      unwanted: [],
      stopped: undefined,
      aiDraftRunId: undefined,
      translation: undefined,
    });
  }

  #change(change: Partial<OutboxState>): void {
    this.#state = { ...this.#state, ...change };
    const { text, attachments, line, unwanted, stopped, translation } = this.#state;
    // What the user gives up here may be meant to leave from its notice later.
    if (!text && attachments.length + line.length === 0) this.#replaced.clear();
    if (change.text !== undefined) this.#storage.texts.write(this.#chat, text);
    if (change.line || change.unwanted || 'stopped' in change || 'translation' in change) {
      const isEmpty = line.length + unwanted.length === 0 && !stopped && !translation;
      const kept = { line, unwanted, stopped, translation };
      this.#storage.sends.write(this.#chat, isEmpty ? '' : JSON.stringify(kept));
    }
    for (const listener of this.#listeners) listener();
  }
}

/** What the user is writing; a text that came back before it goes out as it was. */
export function textInWriting(state: OutboxState): string {
  return partsOf(state).written || state.text;
}

function partsOf({ text, stopped }: OutboxState): { again?: OutgoingMessage; written: string } {
  // The caption of a file goes out with that one again.
  if (!stopped?.isBack || stopped.attachment) return { written: text };
  const written = textBehind(text, stopped);
  return written === undefined ? { written: text } : { again: stopped, written };
}

/** What stands in the field behind words that came back; nothing when those do not stand there alone. */
function textBehind(text: string, { body }: { body: string }): string | undefined {
  if (!text.startsWith(body)) return undefined;
  const rest = text.slice(body.length);
  return /^[^\S\n]*(\n|$)/.test(rest) ? rest.replace(/^[^\S\n]*\n?/, '') : undefined;
}

/** A file that could not be called off has left with its first words. What the user has added to them has not. */
function unsaidWords({ attachment, body }: OutgoingMessage): string {
  return textBehind(body, { body: attachment?.sentWith ?? body }) ?? body;
}

function joinLines(...texts: string[]): string {
  return texts.filter(Boolean).join('\n');
}

/** Files are gone then. What was said to them or after them is not sent without them. */
function afterReload(text: string, sends: string): OutboxState {
  const kept: Partial<OutboxState> | undefined = tryStorage(() => JSON.parse(sends));
  const { line = [], unwanted = [], stopped, translation } = kept ?? {};
  const firstFile = line.findIndex(({ attachment }) => attachment);
  const end = firstFile === -1 ? line.length : firstFile;
  // The caption of a file that was on its way is with that one.
  const words = line.slice(Math.max(end, 1)).map(({ body }) => body);
  return {
    text: joinLines(...words, text),
    attachments: [],
    line: line.slice(0, end),
    error: null,
    unwanted,
    stopped,
    translation,
  };
}
