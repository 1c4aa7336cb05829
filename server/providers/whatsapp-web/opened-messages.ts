import {
  type AuthenticationCreds,
  type BinaryNode,
  cleanMessage,
  DEFAULT_CONNECTION_CONFIG,
  decodeMessageNode,
  getAllBinaryNodeChildren,
  proto,
  type SignalKeyStore,
  type SignalKeyStoreWithTransaction,
  type SocketConfig,
  unpadRandomMax16,
  type WAMessage,
} from 'baileys';
import { isShown } from './inbound.ts';
import { keepCopy, messageCopyId } from './kept-copies.ts';
import { endSocket, type WhatsAppSocket } from './library.ts';
import type { Session } from './sessions.ts';

// An encrypted message can be opened once. If the connection or this process ends before the client library has handed the
// message over, WhatsApp brings it again, and the library throws away what it can no longer open. So the message is kept
// before its key is used up; the next connection takes it up.

/** What came around each sealed content. */
const stanzas = new WeakMap<Uint8Array, BinaryNode>();

export function rememberStanzas({ ws }: WhatsAppSocket): void {
  ws.prependListener('CB:message', (stanza: BinaryNode) => {
    for (const { content } of getAllBinaryNodeChildren(stanza)) {
      if (content instanceof Uint8Array) stanzas.set(content, stanza);
    }
  });
}

/** The library's own encryption, which writes the used keys when the work in its transaction is done. */
export function keepingEncryption(
  session: Session,
  creds: AuthenticationCreds,
): SocketConfig['makeSignalRepository'] {
  return (auth, ...others) => {
    const encryption = DEFAULT_CONNECTION_CONFIG.makeSignalRepository(auth, ...others);
    const keys = auth.keys as SignalKeyStoreWithTransaction;
    return {
      ...encryption,
      async decryptMessage(sealed) {
        let opened: Uint8Array | undefined;
        try {
          return await keys.transaction(async () => {
            opened = await encryption.decryptMessage(sealed);
            const stanza = stanzas.get(sealed.ciphertext);
            if (stanza) await keepOpened(session, messageOf(stanza, opened, creds), isLate(stanza));
            return opened;
          }, sealed.jid);
        } catch (error) {
          if (opened) breakOff(session);
          throw error;
        }
      },
    };
  };
}

/** Keys that end the connection when the database cannot be read. */
export function watchedKeys(session: Session, keys: SignalKeyStore): SignalKeyStore {
  return {
    ...keys,
    async get(type, ids) {
      try {
        return await keys.get(type, ids);
      } catch (error) {
        breakOff(session);
        throw error;
      }
    },
  };
}

/**
 * For a message that we fail to take. The library would refuse it, and WhatsApp never bring it again; without a connection
 * it comes with the next one.
 */
function breakOff({ socket }: Session): void {
  if (socket) void endSocket(socket, 'The login could not be read or written');
}

const isLate = ({ attrs }: BinaryNode) => Boolean(attrs.offline);

async function keepOpened(session: Session, item: WAMessage, historical: boolean): Promise<void> {
  if (!isShown(item)) return;
  const id = messageCopyId(item);
  await keepCopy(session, 'inbound-replay', id, { item, historical });
  session.keptMessages.add(id);
}

/** The message as the library will hand it over. */
function messageOf(stanza: BinaryNode, opened: Uint8Array, { me }: AuthenticationCreds): WAMessage {
  const ids = [me?.id ?? '', me?.lid ?? ''] as const;
  const { fullMessage } = decodeMessageNode(stanza, ...ids);
  const content = proto.Message.decode(unpadRandomMax16(opened));
  const message = { ...fullMessage, message: content.deviceSentMessage?.message ?? content } as WAMessage;
  cleanMessage(message, ...ids);
  return message;
}
