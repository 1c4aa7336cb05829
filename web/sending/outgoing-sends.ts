import { tryStorage } from '../browser-storage.ts';
import { ChatStorage } from './chat-storage.ts';
import { Outbox, type OutboxStorage } from './outbox.ts';

/** What the user writes and sends in all conversations. It outlives the screens that show it, and a reload. */
export class OutgoingSends {
  readonly #storage: OutboxStorage;
  readonly #outboxes = new Map<string, Outbox>();

  constructor(storage: Storage | undefined) {
    this.#storage = {
      texts: new ChatStorage('vorn.unsent-draft.v1:', storage),
      sends: new ChatStorage('vorn.outgoing-sends.v1:', storage),
    };
  }

  outbox(account: string, conversation: string): Outbox {
    const key = JSON.stringify([account, conversation]);
    const outbox = this.#outboxes.get(key) ?? new Outbox([account, conversation], this.#storage);
    this.#outboxes.set(key, outbox);
    return outbox;
  }

  /** Goes on with what a reload of the window interrupted. */
  resume(): void {
    for (const chat of this.#storage.sends.chats()) this.outbox(...chat).resume();
  }

  removeAccount(removed: string): void {
    const stored = [...this.#storage.texts.chats(), ...this.#storage.sends.chats()];
    const open = Array.from(this.#outboxes.keys(), (key): [string, string] => JSON.parse(key));
    for (const [account, conversation] of [...stored, ...open]) {
      if (account === removed) this.outbox(account, conversation).clear();
    }
  }
}

export const outgoingSends = new OutgoingSends(tryStorage(() => window.sessionStorage));
