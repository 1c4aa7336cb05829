import { tryStorage } from '../browser-storage.ts';

/** A conversation of an account. */
export type ChatName = readonly [account: string, conversation: string];

/** Keeps a text for each conversation through a reload of the window, as far as the browser lets it. */
export class ChatStorage {
  readonly #prefix: string;
  readonly #storage: Storage | undefined;

  constructor(prefix: string, storage: Storage | undefined) {
    this.#prefix = prefix;
    this.#storage = storage;
  }

  read(chat: ChatName): string {
    return tryStorage(() => this.#storage?.getItem(this.#key(chat))) ?? '';
  }

  /** An empty text leaves nothing behind. */
  write(chat: ChatName, text: string): void {
    const key = this.#key(chat);
    tryStorage(() => (text ? this.#storage?.setItem(key, text) : this.#storage?.removeItem(key)));
  }

  chats(): ChatName[] {
    const keys = tryStorage(() => Object.keys(this.#storage ?? {})) ?? [];
    return keys
      .filter((key) => key.startsWith(this.#prefix))
      .map((key) => {
        const [account = '', conversation = ''] = key.slice(this.#prefix.length).split(':');
        return [decodeURIComponent(account), decodeURIComponent(conversation)];
      });
  }

  #key(chat: ChatName): string {
    return this.#prefix + chat.map(encodeURIComponent).join(':');
  }
}
