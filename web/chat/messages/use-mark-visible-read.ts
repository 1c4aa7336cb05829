import { useContext, useEffect } from 'react';
import { apiClient } from '../../api/api-client.ts';
import { PageActiveContext } from '../../ui/page-active.ts';
import { seenMessages } from './seen-messages.ts';

const BATCH_SIZE = 200;
/** Looking costs the browser a layout; while the user scrolls, a few times a second is enough. */
const LOOK_MS = 100;
const GATHER_MS = 250;
const NEXT_BATCH_MS = 100;

/** Tells the server which messages of the customer the user has really seen, each once for as long as it is open. */
export function useMarkVisibleRead(list: HTMLElement | null, conversationId: string): void {
  const isPageActive = useContext(PageActiveContext);

  useEffect(() => {
    if (!isPageActive || !list) return;
    const reporter = new ReadReporter(list, conversationId);
    // Rows are drawn as they come into sight, and windows open and close over them.
    const changes = new MutationObserver(reporter.look);
    changes.observe(document.body, { subtree: true, childList: true, attributes: true });
    const sizes = new ResizeObserver(reporter.look);
    sizes.observe(list);
    list.addEventListener('scroll', reporter.look);
    window.addEventListener('focus', reporter.look);
    document.addEventListener('visibilitychange', reporter.look);
    return () => {
      reporter.stop();
      changes.disconnect();
      sizes.disconnect();
      list.removeEventListener('scroll', reporter.look);
      window.removeEventListener('focus', reporter.look);
      document.removeEventListener('visibilitychange', reporter.look);
    };
  }, [isPageActive, list, conversationId]);
}

class ReadReporter {
  readonly #list: HTMLElement;
  readonly #conversationId: string;
  readonly #reported = new Set<string>();
  /** Seen and not reported yet, in the order in which they were. */
  #pending = new Set<string>();
  #nextLook: ReturnType<typeof setTimeout> | undefined;
  #nextReport: ReturnType<typeof setTimeout> | undefined;
  #isReporting = false;
  #isStopped = false;

  constructor(list: HTMLElement, conversationId: string) {
    this.#list = list;
    this.#conversationId = conversationId;
  }

  readonly look = (): void => {
    this.#nextLook ??= setTimeout(() => {
      this.#nextLook = undefined;
      for (const id of seenMessages(this.#list)) if (!this.#reported.has(id)) this.#pending.add(id);
      if (!this.#nextReport && !this.#isReporting) this.#reportIn(GATHER_MS);
    }, LOOK_MS);
  };

  stop(): void {
    this.#isStopped = true;
    clearTimeout(this.#nextLook);
    clearTimeout(this.#nextReport);
  }

  #reportIn(milliseconds: number): void {
    if (this.#isStopped || this.#pending.size === 0) return;
    this.#nextReport = setTimeout(() => {
      this.#nextReport = undefined;
      this.#report();
    }, milliseconds);
  }

  async #report(): Promise<void> {
    // What was only scrolled past is not read.
    const seen = new Set(seenMessages(this.#list));
    this.#pending = new Set([...this.#pending].filter((id) => seen.has(id)));
    const batch = [...this.#pending].slice(0, BATCH_SIZE);
    if (batch.length === 0) return;
    this.#isReporting = true;
    // After a failure they wait for the next look.
    const isDone = await apiClient.readMessages(this.#conversationId, batch).then(
      () => true,
      () => false,
    );
    this.#isReporting = false;
    if (!isDone) return;
    for (const id of batch) {
      this.#reported.add(id);
      this.#pending.delete(id);
    }
    this.#reportIn(NEXT_BATCH_MS);
  }
}
