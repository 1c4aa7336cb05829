import type { ChildProcess } from 'node:child_process';
import { EventEmitter } from 'node:events';
import type { Readable, Writable } from 'node:stream';
import type { CDPSession } from 'playwright';

/** Talks to the browser or to one of its pages. The types of all commands and events are those of Playwright. */
export type DevToolsSession = Pick<CDPSession, 'send' | 'on' | 'once'>;

interface Message {
  /** Of the command that this answers; events have none. */
  id?: number;
  sessionId?: string;
  method: string;
  params?: unknown;
  result?: unknown;
  error?: { message: string };
}

/** The DevTools protocol of a browser that was started with `--remote-debugging-pipe`. */
export class DevToolsPipe {
  readonly #output: Writable;
  readonly #calls = new Map<number, PromiseWithResolvers<unknown>>();
  readonly #sessions = new Map<string | undefined, EventEmitter>();
  #lastCall = 0;

  constructor(browser: ChildProcess) {
    const [, , , output, input] = browser.stdio as [null, null, null, Writable, Readable];
    this.#output = output;
    // The browser may be gone already when the program ends.
    output.on('error', () => {});
    let rest = '';
    input.setEncoding('utf8').on('data', (text: string) => {
      const messages = (rest + text).split('\0');
      rest = messages.pop() ?? '';
      for (const message of messages) this.#receive(JSON.parse(message));
    });
  }

  /** Without an id the session of the browser itself. */
  session(sessionId?: string): DevToolsSession {
    const events = new EventEmitter();
    this.#sessions.set(sessionId, events);
    const send = (method: string, params = {}) => {
      const call = Promise.withResolvers<unknown>();
      this.#calls.set(++this.#lastCall, call);
      this.#output.write(`${JSON.stringify({ id: this.#lastCall, sessionId, method, params })}\0`);
      return call.promise;
    };
    return Object.assign(events, { send }) as unknown as DevToolsSession;
  }

  #receive({ id, sessionId, method, params, result, error }: Message): void {
    if (id === undefined) {
      this.#sessions.get(sessionId)?.emit(method, params);
      return;
    }
    const call = this.#calls.get(id);
    this.#calls.delete(id);
    if (error) call?.reject(new Error(error.message));
    else call?.resolve(result);
  }
}
