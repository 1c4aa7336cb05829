import { createHash, randomUUID } from 'node:crypto';
import { proto } from 'baileys';
import { dropCopy, keepCopy, listCopies } from './kept-copies.ts';
import { statusOf, type WhatsAppSocket } from './library.ts';
import { historyFailure } from './protocol-logger.ts';
import type { Session } from './sessions.ts';

// The phone hands over long histories as files, and tells of each once. The client library would fetch a file before it
// takes the next message, and forget one that it can't get. So it is told to leave them out at first, and is given them again
// here: beside the messages, and until they are there.

const PAUSES_MS = [30_000, 120_000, 600_000];
const goneText = '手机提供的一部分历史已过期，可重新请求手机同步';
const { HISTORY_SYNC_NOTIFICATION } = proto.Message.ProtocolMessage.Type;

type Notice = proto.Message.IHistorySyncNotification;

/** The files of which one connection has heard, and those that earlier ones have left. */
export class HistoryFiles {
  readonly #session: Session;
  readonly #waiting = new Map<string, Notice>();
  #socket: WhatsAppSocket | undefined;
  #current: Notice | undefined;
  #isBroken = false;
  #failures = 0;

  constructor(session: Session) {
    this.#session = session;
  }

  follow(socket: WhatsAppSocket): void {
    this.#socket = socket;
    socket.ev.on('connection.update', ({ connection }) => {
      if (connection === 'open') void this.#takeUp().catch(() => {});
    });
  }

  /** Something that the library fetches has broken off. */
  noteBroken(): void {
    this.#isBroken = true;
  }

  /** Whether the library shall take that history now. */
  isDue(notice: Notice): boolean {
    const { directPath: path, initialHistBootstrapInlinePayload: content } = notice;
    if (!path || content || notice === this.#current) return true;
    const id = createHash('sha256').update(path).digest('hex');
    this.#waiting.set(id, notice);
    void keepCopy(this.#session, 'history-file', id, notice).catch(() => {});
    // At once: with the first history, the library also asks for the names in the phone's address book.
    void this.#takeAll();
    return false;
  }

  async #takeUp(): Promise<void> {
    if (await this.#session.needs.history.isCancelled(this.#session.id)) return;
    for (const { id, open } of await listCopies<Notice>(this.#session, 'history-file')) {
      if (!this.#waiting.has(id)) {
        this.#waiting.set(id, proto.Message.HistorySyncNotification.fromObject(open()));
      }
    }
    await this.#takeAll();
  }

  /** One after the other: each is large once it is unpacked. */
  async #takeAll(): Promise<void> {
    if (this.#current) return;
    for (const [id, notice] of this.#waiting) {
      if (this.#session.socket !== this.#socket || this.#session.isOffline) break;
      this.#current = notice;
      const isDone = await this.#take(notice);
      this.#waiting.delete(id);
      // What the library has made of it is kept by then.
      if (isDone) await dropCopy(this.#session, 'history-file', id).catch(() => {});
    }
    this.#current = undefined;
  }

  async #take(notice: Notice): Promise<boolean> {
    const { needs, id } = this.#session;
    const socket = this.#socket;
    if (!socket) return false;
    const protocolMessage = { type: HISTORY_SYNC_NOTIFICATION, historySyncNotification: notice };
    const key = { id: randomUUID(), fromMe: true, remoteJid: socket.user?.id ?? '' };
    this.#isBroken = false;
    try {
      await socket.upsertMessage({ key, message: { protocolMessage } }, 'append');
      socket.ev.flush();
      this.#failures = 0;
      return true;
    } catch (error) {
      // The next connection takes it up, if the account still has one.
      if (this.#session.socket !== socket) return false;
      const status = statusOf(error) ?? 0;
      const isGone = status >= 400 && status < 500;
      const note = historyFailure(this.#session, error, isGone || this.#isBroken);
      await needs.history.failure(id, isGone ? goneText : note).catch(() => {});
      // What fails here and not on the way is left to the next connection.
      if (this.#isBroken) this.#tryLater();
      return isGone;
    }
  }

  #tryLater(): void {
    const pause = PAUSES_MS[Math.min(this.#failures++, PAUSES_MS.length - 1)] ?? 0;
    if (this.#session.isOffline) return;
    this.#session.startTimer('historyFiles', pause, () => void this.#takeUp().catch(() => {}));
  }
}
