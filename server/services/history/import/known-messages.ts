import type { Message } from '../../../../shared/types.ts';
import type { Database } from '../../../db/engine/database.ts';
import { storedTexts } from '../../../db/history/history-import-rows.ts';
import type { ParsedMessage } from './parse-export.ts';

interface KnownMessage {
  id: string;
  direction: Message['direction'];
  time: number;
}

/** What was sent from here has the time of this computer, and in the export that of the phone. */
const CLOCKS_APART_MS = 2000;

/** What a conversation holds already, to be found by the messages of an export. */
export class KnownMessages {
  readonly #texts = new Map<string, KnownMessage[]>();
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
      for (const { id, direction, occurredAt, body } of page) {
        const alike = known.#texts.get(body.trim()) ?? [];
        alike.push({ id, direction, time: Date.parse(occurredAt) });
        known.#texts.set(body.trim(), alike);
      }
    }
    return known;
  }

  has(message: ParsedMessage): boolean {
    return this.#alike(message).some(this.#isAt(message));
  }

  /** The id of the same message. Of two that are alike each is found once. */
  take(message: ParsedMessage & Pick<KnownMessage, 'direction'>): string | undefined {
    const alike = this.#alike(message);
    const isAtItsTime = this.#isAt(message);
    const place = alike.findIndex((known) => known.direction === message.direction && isAtItsTime(known));
    return place < 0 ? undefined : alike.splice(place, 1)[0]?.id;
  }

  #alike({ body }: ParsedMessage): KnownMessage[] {
    return this.#texts.get(body) ?? [];
  }

  #isAt({ occurredAt }: ParsedMessage) {
    const start = Date.parse(occurredAt);
    return ({ time }: KnownMessage) =>
      time > start - CLOCKS_APART_MS && time < start + this.#exactToMs + CLOCKS_APART_MS;
  }
}
