import type { Message } from '../../../../shared/types.ts';
import type { Database } from '../../../db/engine/database.ts';
import { type StoredText, storedTexts } from '../../../db/history/history-import-rows.ts';
import { attachmentName, bringsFile, kindOfFile } from './attachment-names.ts';
import type { ParsedMessage } from './parse-export.ts';

interface KnownMessage extends Pick<StoredText, 'direction' | 'messageType' | 'body'> {
  id: string;
  time: number;
}

/** What was sent from here has the time of this computer, and in the export that of the phone. */
const CLOCKS_APART_MS = 2000;

/** An export leaves blank lines and marks out. */
const textOf = (body: string) => body.replace(/[\s\u200e\u200f]+/g, ' ').trim();

/** What a conversation holds already, to be found by the messages of an export. */
export class KnownMessages {
  readonly #texts = new Map<string, KnownMessage[]>();
  /** Pictures and files that came through a channel. The export has names of its own for them. */
  readonly #files: KnownMessage[] = [];
  /** Android phones leave the seconds out. */
  readonly #exactToMs: number;

  private constructor(messages: readonly ParsedMessage[]) {
    const hasSeconds = messages.some(({ occurredAt }) => !occurredAt.endsWith(':00.000Z'));
    this.#exactToMs = hasSeconds ? 1000 : 60_000;
  }

  static async read(
    database: Database,
    conversationId: string,
    messages: readonly ParsedMessage[],
  ): Promise<KnownMessages> {
    const known = new KnownMessages(messages);
    for await (const page of storedTexts(database, conversationId)) {
      for (const { occurredAt, ...message } of page) known.#add({ ...message, time: Date.parse(occurredAt) });
    }
    return known;
  }

  #add(message: KnownMessage): void {
    if (['image', 'video', 'audio', 'file'].includes(message.messageType)) {
      this.#files.push(message);
      return;
    }
    const text = textOf(message.body);
    const alike = this.#texts.get(text) ?? [];
    alike.push(message);
    this.#texts.set(text, alike);
  }

  has(message: ParsedMessage): boolean {
    return this.#find(message) !== undefined;
  }

  /** The id of the same message. Of two that are alike each is found once. */
  take(message: ParsedMessage & { direction: Message['direction'] }): string | undefined {
    const { list, found } = this.#find(message, message.direction) ?? {};
    if (found) list?.splice(list.indexOf(found), 1);
    return found?.id;
  }

  #find(
    { body, occurredAt }: ParsedMessage,
    direction?: Message['direction'],
  ): { list: KnownMessage[]; found: KnownMessage } | undefined {
    const start = Date.parse(occurredAt);
    const isThen = (known: KnownMessage) =>
      known.time > start - CLOCKS_APART_MS &&
      known.time < start + this.#exactToMs + CLOCKS_APART_MS &&
      (direction === undefined || known.direction === direction);
    const alike = this.#texts.get(textOf(body)) ?? [];
    const same = alike.find(isThen);
    if (same) return { list: alike, found: same };
    if (!bringsFile(body)) return undefined;
    const files = this.#files.filter(isThen);
    const name = attachmentName(body);
    const found =
      // Its own name, or the words beside it.
      files.find((known) => name && body.includes(known.body)) ??
      files.find(({ messageType }) => !name || messageType === kindOfFile(name));
    return found && { list: this.#files, found };
  }
}
