import { once } from 'node:events';
import { addAbortSignal, type Readable } from 'node:stream';
import makeWASocket, {
  type AnyMessageContent,
  type BinaryNode,
  downloadMediaMessage,
  fetchLatestWaWebVersion,
  type UserFacingSocketConfig,
  type WAMessage,
  type WASocket,
  type WAVersion,
} from 'baileys';
import { type Clock, endsWithin, systemClock } from '../../../tools/clock.ts';
import { requestOptions, type Way } from './downloads.ts';
import { withFailuresCaught } from './library-failures.ts';

// The client library where it is not as one would expect. What only its types say is imported from it directly.

// Its encryption prints whole sessions with their keys to the console, which ends in the server's log file.
for (const level of ['info', 'warn'] as const) {
  const print = console[level];
  console[level] = (...parts: unknown[]) => {
    if (parts.every((part) => typeof part === 'string')) print(...parts);
  };
}

export type WhatsAppSocket = WASocket & {
  /** Kept when the connection is over and has handed over all that it had received. */
  ended: Promise<void>;
};

interface DownloadOptions extends Way {
  signal: AbortSignal;
  /** Asks the phone to upload the attachment again; absent while the account has no connection. */
  reupload: ((message: WAMessage) => Promise<WAMessage>) | undefined;
}

const ANSWER_LIMIT_MS = 30_000;
/** The last megabytes of a file lie with a proxy at once, and may take minutes from there. */
const SILENT_UPLOAD_LIMIT_MS = 180_000;
const HAND_OVER_MS = 100;

export const whatsAppLibrary = {
  createSocket(config: UserFacingSocketConfig, report: (error: unknown) => void): WhatsAppSocket {
    const socket = withFailuresCaught(() => makeWASocket(config), report);
    // What came in the night is confirmed to WhatsApp at once, which then never sends it again. By itself the library
    // would hand it over with the last of it, or after half a minute, and a crash would lose it all.
    const handingOver = setInterval(() => socket.ev.flush(), HAND_OVER_MS).unref();
    const ended = new Promise<void>((resolve) => {
      socket.ev.on('connection.update', ({ connection }) => {
        if (connection !== 'close') return;
        clearInterval(handingOver);
        // Right after this event the library would throw away what it has not handed over.
        socket.ev.flush();
        resolve();
      });
    });
    return Object.assign(socket, { ended });
  },

  /** Falls back to the library's own version. */
  async clientVersion(request: RequestInit): Promise<{ version: WAVersion; isLatest: boolean }> {
    return fetchLatestWaWebVersion(request);
  },

  /**
   * Sends under the given id, and tells what WhatsApp answers. The library itself is content with having written to a
   * connection, which may have been dead for a minute without anybody's notice.
   */
  async send(
    socket: WhatsAppSocket,
    jid: string,
    content: AnyMessageContent,
    { messageId, clock }: { messageId: string; clock: Clock },
  ): Promise<'taken' | 'refused' | 'unanswered'> {
    const waiting = new AbortController();
    // Whatever comes under the id of the message shows that it is there, except for a refusal.
    const answer = once(socket.ws, `TAG:${messageId}`, { signal: waiting.signal }).then(
      ([node]: BinaryNode[]) => (node?.attrs.error ? 'refused' : 'taken'),
      () => 'unanswered' as const,
    );
    try {
      await socket.sendMessage(jid, content, {
        messageId,
        // By itself the library waits for ever for a silent upload, and with it every later message of the chat.
        mediaUploadTimeoutMs: SILENT_UPLOAD_LIMIT_MS,
      });
      return (await endsWithin(clock, ANSWER_LIMIT_MS, answer)) ? await answer : 'unanswered';
    } finally {
      waiting.abort();
    }
  },

  /** The attachment's bytes. When WhatsApp no longer has them, the phone is asked for a fresh upload. */
  async download(message: WAMessage, { signal, reupload, ...way }: DownloadOptions): Promise<Readable> {
    const broken = new AbortController();
    const options = requestOptions(way, (error) => broken.abort(error));
    const fetchFile = (from: WAMessage) => downloadMediaMessage(from, 'stream', { options });
    const download = fetchFile(message).catch(async (error) => {
      if (!reupload || ![404, 410].includes(statusOf(error) ?? 0)) throw error;
      return fetchFile(await reupload(message));
    });
    // One that comes after its time has no reader to hear that it breaks off.
    download.then(
      (file) => file.on('error', () => {}),
      () => {},
    );
    // The library passes no abort signal on to its requests.
    const aborted = Promise.withResolvers<never>();
    signal.addEventListener('abort', () => aborted.reject(signal.reason), { once: true });
    const ended = AbortSignal.any([signal, broken.signal]);
    return addAbortSignal(ended, await Promise.race([download, aborted.promise]));
  },
};

const CLOSE_LIMIT_MS = 2000;

/** Ends the connection. One whose other side is silent takes half a minute for that, and is left to itself. */
export async function endSocket(socket: WhatsAppSocket, reason: string): Promise<void> {
  void socket.end(new Error(reason));
  await endsWithin(systemClock, CLOSE_LIMIT_MS, socket.ended);
}

/** The status code of a library error: why a connection was closed, or the HTTP status of a download. */
export function statusOf(error: unknown): number | undefined {
  return (error as { output?: { statusCode?: number } } | undefined)?.output?.statusCode;
}

/** The phone has signed this device's identity. `registered` only says that a pairing code was typed, which it may still refuse. */
export function isLinked({ account }: WASocket['authState']['creds']): boolean {
  return Boolean(account);
}
