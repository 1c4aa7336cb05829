import { tryStorage } from '../browser-storage.ts';

const storagePrefix = 'vorn.unsent-draft.v1:';

function accountPrefix(account: string): string {
  return `${storagePrefix}${encodeURIComponent(account)}:`;
}

function draftKey(account: string, conversation: string): string {
  return accountPrefix(account) + encodeURIComponent(conversation);
}

/**
 * The text typed into each conversation and not sent yet. It outlives a reload of the window; when the browser keeps
 * nothing, it lives as long as the page. The revision tells whether the user has typed since.
 */
export class UnsentDraftStore {
  readonly #storage: Storage | undefined;
  readonly #texts = new Map<string, string>();
  readonly #revisions = new Map<string, number>();
  readonly #listeners = new Map<string, Set<() => void>>();

  constructor(storage: Storage | undefined) {
    this.#storage = storage;
  }

  read(account: string, conversation: string): string {
    const key = draftKey(account, conversation);
    return this.#texts.get(key) ?? tryStorage(() => this.#storage?.getItem(key)) ?? '';
  }

  save(account: string, conversation: string, text: string): void {
    this.#write(draftKey(account, conversation), text);
  }

  /** Grows with every change of the text. */
  revision(account: string, conversation: string): number {
    return this.#revisions.get(draftKey(account, conversation)) ?? 0;
  }

  /** Changes the text only if nobody has since the revision; says whether it did. */
  replace(account: string, conversation: string, expectedRevision: number, text: string): boolean {
    if (this.revision(account, conversation) !== expectedRevision) return false;
    this.save(account, conversation, text);
    return true;
  }

  removeAccount(account: string): void {
    const keys = new Set([...this.#revisions.keys(), ...this.#storedKeys()]);
    for (const key of keys) if (key.startsWith(accountPrefix(account))) this.#write(key, '');
  }

  /** The listener hears of every change of the text; the result ends that. */
  subscribe(account: string, conversation: string, listener: () => void): () => void {
    const key = draftKey(account, conversation);
    const listeners = this.#listeners.get(key) ?? new Set();
    this.#listeners.set(key, listeners.add(listener));
    return () => listeners.delete(listener);
  }

  #write(key: string, text: string): void {
    this.#texts.set(key, text);
    this.#revisions.set(key, (this.#revisions.get(key) ?? 0) + 1);
    tryStorage(() => (text ? this.#storage?.setItem(key, text) : this.#storage?.removeItem(key)));
    for (const listener of this.#listeners.get(key) ?? []) listener();
  }

  #storedKeys(): string[] {
    return tryStorage(() => Object.keys(this.#storage ?? {})) ?? [];
  }
}

export const unsentDrafts = new UnsentDraftStore(tryStorage(() => window.sessionStorage));
