import { TaskChains } from '../../../tools/task-chains.ts';

export type WriteLogin = (write: () => Promise<void>) => Promise<void>;

/** The order in which the stored login of each account changes, so that the newest value lands last. */
export class LoginWrites {
  readonly #chains = new TaskChains();
  readonly #wipes = new Map<string, number>();

  settled(accountId: string): Promise<void> {
    return this.#chains.settled(accountId);
  }

  /** For one connection. Once the login is wiped, what this connection still writes is dropped. */
  writer(accountId: string): WriteLogin {
    const wipes = this.#wipes.get(accountId);
    return (write) =>
      this.#chains.run(accountId, async () => {
        if (this.#wipes.get(accountId) === wipes) await write();
      });
  }

  wipe(accountId: string, deleteAll: () => Promise<void>): Promise<void> {
    return this.#chains.run(accountId, () => {
      this.#wipes.set(accountId, (this.#wipes.get(accountId) ?? 0) + 1);
      return deleteAll();
    });
  }
}
