import { once } from 'node:events';
import { addAbortSignal, type Readable } from 'node:stream';
import makeWASocket, {
  type AnyMessageContent,
  areJidsSameUser,
  type BinaryNode,
  downloadMediaMessage,
  encodeSignedDeviceIdentity,
  encodeWAMessage,
  fetchLatestWaWebVersion,
  generateWAMessageContent,
  generateWAMessageFromContent,
  proto,
  type UserFacingSocketConfig,
  type WAMessage,
  type WASocket,
  type WAVersion,
} from 'baileys';
import { type Clock, endsWithin, systemClock } from '../../../tools/clock.ts';
import { requestOptions, type Way } from './downloads.ts';
import { withFailuresCaught } from './library-failures.ts';
import { attachmentOf } from './message-content.ts';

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

/** What WhatsApp says to a message; a refusal has its code. */
export type Answer = { kind: 'taken' | 'unanswered' } | { kind: 'refused'; code: string };

interface DownloadOptions extends Way {
  signal: AbortSignal;
  /** Asks the phone to upload the attachment again; absent while the account has no connection. */
  reupload: ((message: WAMessage) => Promise<WAMessage>) | undefined;
}

const ANSWER_LIMIT_MS = 30_000;
/** The last megabytes of a file lie with a proxy at once, and may take minutes from there. */
const SILENT_UPLOAD_LIMIT_MS = 180_000;
/** A line that carries less than 20 kB a second is none. */
const SLOWEST_UPLOAD = 20;
const HAND_OVER_MS = 100;

export const whatsAppLibrary = {
  createSocket(config: UserFacingSocketConfig, report: (error: unknown) => void): WhatsAppSocket {
    const socket = withFailuresCaught(() => makeWASocket(config), report);
    askForSentMessages(socket);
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

  /** What a message says, in the words of the protocol. A file is uploaded for it; until then nothing has left. */
  async compose(
    socket: WhatsAppSocket,
    content: AnyMessageContent,
    { clock, sizeBytes = 0 }: { clock: Clock; sizeBytes?: number | undefined },
  ): Promise<proto.IMessage> {
    // By itself the library waits for ever for a silent upload or an answer that breaks off, and with it every later
    // message of the chat.
    const limitMs = SILENT_UPLOAD_LIMIT_MS + sizeBytes / SLOWEST_UPLOAD;
    return generateWAMessageContent(content, {
      mediaUploadTimeoutMs: SILENT_UPLOAD_LIMIT_MS,
      async upload(path, options) {
        const uploaded = socket.waUploadToServer(path, options);
        if (await endsWithin(clock, limitMs, uploaded)) return uploaded;
        throw new Error('The upload has not ended');
      },
    });
  },

  /**
   * Sends under the given id, and tells what WhatsApp answers. The library itself is content with having written to a
   * connection, which may have been dead for a minute without anybody's notice.
   */
  async send(
    socket: WhatsAppSocket,
    jid: string,
    message: proto.IMessage,
    { messageId, clock }: { messageId: string; clock: Clock },
  ): Promise<Answer> {
    const waiting = new AbortController();
    // Whatever comes under the id of the message shows that it is there, except for a refusal.
    const answer = once(socket.ws, `TAG:${messageId}`, { signal: waiting.signal }).then(
      ([node]: BinaryNode[]): Answer =>
        node?.attrs.error ? { kind: 'refused', code: node.attrs.error } : { kind: 'taken' },
      (): Answer => ({ kind: 'unanswered' }),
    );
    const isWithdrawal = message.protocolMessage?.type === proto.Message.ProtocolMessage.Type.REVOKE;
    try {
      await socket.relayMessage(jid, message, {
        messageId,
        ...(isWithdrawal && { additionalAttributes: { edit: '7' } }),
      });
      if (!(await endsWithin(clock, ANSWER_LIMIT_MS, answer))) return { kind: 'unanswered' };
      const isTaken = (await answer).kind === 'taken';
      if (isTaken && !isWithdrawal) announce(socket, jid, message, messageId);
      return await answer;
    } finally {
      waiting.abort();
    }
  },

  /** For one device that could not read it. The library itself would send that in two forms at once, which WhatsApp refuses. */
  async sendAgain(
    { authState, signalRepository, sendNode }: WhatsAppSocket,
    message: proto.IMessage,
    { messageId, chat, device }: { messageId: string; chat: string; device: string },
  ): Promise<void> {
    const { me, account } = authState.creds;
    if (!account) return;
    const isOwn = areJidsSameUser(device, me?.id) || areJidsSameUser(device, me?.lid);
    const data = encodeWAMessage(isOwn ? { deviceSentMessage: { destinationJid: chat, message } } : message);
    const { type, ciphertext } = await signalRepository.encryptMessage({ jid: device, data });
    await sendNode({
      tag: 'message',
      attrs: {
        id: messageId,
        to: device,
        type: attachmentOf(message) ? 'media' : 'text',
        device_fanout: 'false',
        ...(isOwn && { recipient: chat }),
      },
      content: [
        { tag: 'enc', attrs: { v: '2', type, count: '1' }, content: ciphertext },
        { tag: 'device-identity', attrs: {}, content: encodeSignedDeviceIdentity(account, true) },
      ],
    });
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

/**
 * For some minutes the library answers by itself when a phone asks for a message again, also for one that was withdrawn.
 * What went to others is asked of `getMessage`; requests to the user's own phone are known to the library alone.
 */
function askForSentMessages({ messageRetryManager: sent, authState }: WASocket): void {
  if (!sent) return;
  const find = sent.getRecentMessage.bind(sent);
  sent.getRecentMessage = (to, id) => {
    const { me } = authState.creds;
    return areJidsSameUser(to, me?.id) || areJidsSameUser(to, me?.lid) ? find(to, id) : undefined;
  };
}

/** Like a message from the phone: it tells by which address WhatsApp knows a customer whose number was typed. */
function announce({ ev, user }: WASocket, jid: string, message: proto.IMessage, messageId: string): void {
  const sent = generateWAMessageFromContent(jid, message, { messageId, userJid: user?.id ?? '' });
  ev.emit('messages.upsert', { messages: [sent], type: 'append' });
}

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
