import { EventEmitter, once } from 'node:events';
import { rmSync } from 'node:fs';
import { createServer, type Socket } from 'node:net';
import { createInterface } from 'node:readline';

/** What a test does in place of the person at the computer. */
export type HandCommand =
  | { do: 'answer'; question: number; value: unknown }
  | { do: 'clickTray' }
  | { do: 'chooseTray'; label: string }
  | { do: 'closeWindow' }
  | { do: 'copyFiles'; paths: string[] }
  | { do: 'endSession' }
  /** Runs in the page as if the user had just clicked there. */
  | { do: 'evaluate'; call: number; expression: string };

/** The last two are questions of the page: whether to leave it, and those of its own. */
type DialogKind = 'error' | 'folder' | 'file' | 'leave' | 'page';

/** What that person would see. */
export type HandSight =
  | { show: 'dialog'; question: number; kind: DialogKind; title: string; text: string }
  | { show: 'tray'; tooltip: string; labels: string[] }
  | { show: 'balloon'; title: string; text: string }
  | { show: 'window'; visible: boolean }
  | { show: 'browser'; url: string }
  | { show: 'fileManager'; folder: string }
  | { show: 'evaluated'; call: number; value?: unknown; failure?: string };

/** Takes the place of the person at the computer. A test talks to it through a local socket, one JSON object a line. */
export class Hand {
  readonly #commands = new EventEmitter();
  readonly #viewers = new Set<Socket>();
  readonly #seen: string[] = [];
  readonly #questions = new Map<number, (value: unknown) => void>();

  async open(address: string): Promise<void> {
    this.on('answer', ({ question, value }) => this.#questions.get(question)?.(value));
    const server = createServer((viewer) => {
      this.#viewers.add(viewer);
      viewer.on('close', () => this.#viewers.delete(viewer)).on('error', () => {});
      // Whoever comes late sees everything from the beginning.
      for (const line of this.#seen) viewer.write(line);
      createInterface(viewer).on('line', (line) => {
        const command: HandCommand = JSON.parse(line);
        this.#commands.emit(command.do, command);
      });
    });
    // A program that has ended leaves its address behind.
    rmSync(address, { force: true });
    // It keeps the program running, as a window on a screen would: a dialog waits for whoever comes late.
    await once(server.listen(address), 'listening');
  }

  on<Action extends HandCommand['do']>(
    action: Action,
    listener: (command: Extract<HandCommand, { do: Action }>) => void,
  ): void {
    this.#commands.on(action, listener);
  }

  show(sight: HandSight): void {
    const line = `${JSON.stringify(sight)}\n`;
    this.#seen.push(line);
    for (const viewer of this.#viewers) viewer.write(line);
  }

  ask(kind: DialogKind, title: string, text = ''): Promise<unknown> {
    const question = this.#questions.size + 1;
    const { promise, resolve } = Promise.withResolvers<unknown>();
    this.#questions.set(question, resolve);
    this.show({ show: 'dialog', question, kind, title, text });
    return promise;
  }
}
