import type { Message } from '../../../../shared/types.ts';
import type { Database } from '../../../db/engine/database.ts';
import { type StoredText, storedTexts } from '../../../db/history/history-import-rows.ts';
import { CLOCKS_APART_MS, exportedText } from '../../../db/history/imported-copies.ts';
import { attachmentName, bringsFile, kindOfFile } from './attachment-names.ts';
import type { ParsedMessage } from './parse-export.ts';

interface KnownMessage extends Pick<StoredText, 'id' | 'direction' | 'messageType' | 'body'> {
  time: number;
  /** Where it is kept. */
  place: string;
}

const MINUTE_MS = 60_000;

/** Pictures and files that came through a channel lie together: the export has names of its own for them. */
const placeOf = (time: number, text?: string) => `${Math.floor(time / MINUTE_MS)} ${text ?? '\0'}`;

/** To how many ms an export tells its times: Android phones leave the seconds out. */
export function exactnessOf(messages: readonly ParsedMessage[]): number {
  return messages.some(({ occurredAt }) => !occurredAt.endsWith(':00.000Z')) ? 1000 : MINUTE_MS;
}

/** What a conversation holds already, to be found by the messages of an export. */
export class KnownMessages {
  readonly #places = new Map<string, KnownMessage[]>();
  readonly #exactToMs: number;

  constructor(exactToMs: number, stored: readonly StoredText[] = []) {
    this.#exactToMs = exactToMs;
    for (const row of stored) this.#add(row);
  }

  static async read(
    database: Database,
    conversationId: string,
    messages: readonly ParsedMessage[],
  ): Promise<KnownMessages> {
    const known = new KnownMessages(exactnessOf(messages));
    for await (const page of storedTexts(database, conversationId)) for (const row of page) known.#add(row);
    return known;
  }

  #add({ occurredAt, ...message }: StoredText): void {
    const time = Date.parse(occurredAt);
    const isFile = ['image', 'video', 'audio', 'file'].includes(message.messageType);
    const place = placeOf(time, isFile ? undefined : exportedText(message.body));
    const alike = this.#places.get(place) ?? [];
    alike.push({ ...message, time, place });
    this.#places.set(place, alike);
  }

  has(message: ParsedMessage): boolean {
    return this.#find(message) !== undefined;
  }

  /** The id of the same message. Of two that are alike each is found once. */
  take(message: ParsedMessage & { direction: Message['direction'] }): string | undefined {
    const found = this.#find(message, message.direction);
    if (!found) return undefined;
    const alike = this.#places.get(found.place) ?? [];
    alike.splice(alike.indexOf(found), 1);
    return found.id;
  }

  #find({ body, occurredAt }: ParsedMessage, direction?: Message['direction']): KnownMessage | undefined {
    const start = Date.parse(occurredAt);
    const knownThen = (text?: string) =>
      [start - MINUTE_MS, start, start + MINUTE_MS]
        .flatMap((time) => this.#places.get(placeOf(time, text)) ?? [])
        .filter(
          (known) =>
            known.time > start - CLOCKS_APART_MS &&
            known.time < start + this.#exactToMs + CLOCKS_APART_MS &&
            (direction === undefined || known.direction === direction),
        );
    const [same] = knownThen(exportedText(body));
    if (same || !bringsFile(body)) return same;
    const files = knownThen();
    const name = attachmentName(body);
    return (
      // Its own name, or the words beside it.
      files.find((known) => name && known.body && body.includes(known.body)) ??
      files.find(({ messageType }) => !name || messageType === kindOfFile(name))
    );
  }
}
