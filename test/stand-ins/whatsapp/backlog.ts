import type { BinaryNode } from 'baileys';
import { node } from './stanza.ts';

const USER = 's.whatsapp.net';
const STATUS = 'status@broadcast';
/** What it hands out of a backlog before anybody asks. */
const UNASKED = 5;

/**
 * What waits for the system until it is confirmed. A login finds it announced, handed out in portions as the system asks
 * for them, and then declared to be all; what comes meanwhile waits behind it.
 */
export class Backlog {
  readonly #waiting = new Map<string, BinaryNode>();
  /** Status updates that the system has refused. One of them comes first at each login, and nothing behind it. */
  readonly #refused = new Set<string>();
  /** Ids of what the present connection has got. */
  #given = new Set<string>();
  #wanted = 0;
  #isOver = false;
  #send: (stanza: BinaryNode) => void = () => {};
  readonly #manners: Readonly<{ isHolding: boolean; isBehind: boolean }>;

  constructor(manners: Readonly<{ isHolding: boolean; isBehind: boolean }>) {
    this.#manners = manners;
  }

  /** A new connection is logged in. */
  begin(send: (stanza: BinaryNode) => void): void {
    this.#send = send;
    this.#given = new Set();
    this.#wanted = UNASKED;
    this.#isOver = false;
    const count = String(this.#manners.isHolding ? 0 : this.#waiting.size);
    if (count !== '0') send(node('ib', { from: USER }, [node('offline_preview', { count })]));
    this.#handOut();
  }

  /** The connection is gone, and the next one not logged in yet. */
  pause(): void {
    this.#isOver = false;
    this.#wanted = 0;
  }

  add(stanza: BinaryNode): void {
    const { id = '' } = stanza.attrs;
    this.#waiting.set(id, stanza);
    this.#given.delete(id);
    if (!this.#isOver || this.#manners.isHolding) return;
    this.#given.add(id);
    this.#send(stanza);
  }

  /** The system asks for more. */
  ask(count: number): void {
    this.#wanted += count;
    this.#handOut();
  }

  confirm(id: string): void {
    this.#waiting.delete(id);
    if (this.#refused.delete(id)) this.#handOut();
  }

  /** The system could not read it. Says whether it is brought again for that, as status updates are. */
  refuse(id: string): boolean {
    const isStatus = this.#waiting.get(id)?.attrs.from === STATUS;
    if (isStatus) this.#refused.add(id);
    return isStatus;
  }

  tagOf(id: string): string | undefined {
    return this.#waiting.get(id)?.tag;
  }

  handOutAll(): void {
    for (const id of this.#waiting.keys()) this.#give(id);
  }

  #handOut(): void {
    if (this.#isOver) return;
    const [refused] = this.#refused;
    if (refused) {
      this.#give(refused);
      return;
    }
    if (!this.#manners.isHolding) {
      for (const id of this.#waiting.keys()) {
        if (this.#given.has(id)) continue;
        if (this.#wanted === 0) return;
        this.#wanted--;
        this.#give(id);
      }
    }
    if (this.#manners.isBehind) return;
    this.#isOver = true;
    this.#send(node('ib', { from: USER }, [node('offline', { count: String(this.#given.size) })]));
  }

  #give(id: string): void {
    const stanza = this.#waiting.get(id);
    if (!stanza || this.#given.has(id)) return;
    this.#given.add(id);
    this.#send({ ...stanza, attrs: { ...stanza.attrs, offline: '1' } });
  }
}
