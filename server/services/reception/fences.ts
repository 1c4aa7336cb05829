/**
 * Tells replies under way that the world has moved on. A fence counts at once, before anything is read or written, so that
 * no reply slips out while the change behind it is still being stored.
 */
export class ReceptionFences {
  readonly #epochs = new Map<string, number>();
  readonly #runs = new Map<string, { owner: string; controller: AbortController }>();

  /** Something happened in the conversation. */
  fence(conversationId: string): void {
    this.#raise(conversationId);
    this.#runs.get(conversationId)?.controller.abort();
  }

  /** Something changed for all the owner's conversations. */
  fenceOwner(owner: string): void {
    this.#raise(ownerKey(owner));
    for (const run of this.#runs.values()) if (run.owner === owner) run.controller.abort();
  }

  abortAll(): void {
    for (const { controller } of this.#runs.values()) controller.abort();
  }

  /**
   * Whether anything has happened since, for the function that comes back; also whether it did since the conversation's
   * run began, as what happened may not be stored yet.
   */
  watch(owner: string, conversationId: string): () => boolean {
    const epochs = () => [ownerKey(owner), conversationId].map((key) => this.#epochs.get(key) ?? 0).join();
    const before = epochs();
    const signal = this.#runs.get(conversationId)?.controller.signal;
    return () => signal?.aborted === true || epochs() !== before;
  }

  /** One run works on a conversation; the next one takes its place. */
  begin(owner: string, conversationId: string): RunFence {
    const run = { owner, controller: new AbortController() };
    this.#runs.set(conversationId, run);
    return {
      signal: run.controller.signal,
      hasMoved: this.watch(owner, conversationId),
      end: () => {
        if (this.#runs.get(conversationId) === run) this.#runs.delete(conversationId);
      },
    };
  }

  #raise(key: string): void {
    this.#epochs.set(key, (this.#epochs.get(key) ?? 0) + 1);
  }
}

export interface RunFence {
  signal: AbortSignal;
  hasMoved(): boolean;
  end(): void;
}

/** Conversations have ids of their own kind. */
const ownerKey = (owner: string) => `owner:${owner}`;
