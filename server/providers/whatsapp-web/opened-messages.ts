import {
  type AuthenticationCreds,
  type BinaryNode,
  DEFAULT_CONNECTION_CONFIG,
  getAllBinaryNodeChildren,
  type SignalKeyStore,
  type SignalKeyStoreWithTransaction,
  type SocketConfig,
} from 'baileys';
import { messageOf, nothing } from './delivered-message.ts';
import { isShown } from './inbound.ts';
import { messageCopyId, sealCopy, writeCopy } from './kept-copies.ts';
import { endSocket, type WhatsAppSocket } from './library.ts';
import { openMessage, stepByStep } from './session-steps.ts';
import type { Session } from './sessions.ts';

// An encrypted message can be opened once. If the connection or this process ends before the client library has handed the
// message over, WhatsApp brings it again, and the library throws away what it can no longer open. So the message is kept
// before its key is used up; the next connection takes it up.

/** What came around each sealed content, and by which connection. */
const deliveries = new WeakMap<Uint8Array, { stanza: BinaryNode; socket: WhatsAppSocket }>();

export function rememberStanzas(socket: WhatsAppSocket): void {
  socket.ws.prependListener('CB:message', (stanza: BinaryNode) => {
    for (const { content } of getAllBinaryNodeChildren(stanza)) {
      if (content instanceof Uint8Array) deliveries.set(content, { stanza, socket });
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
    const run = stepByStep(keys);
    const { lidMapping } = encryption;
    const findHidden = lidMapping.getLIDForPN.bind(lidMapping);
    // The library would throw away a stranger's message when WhatsApp refuses to tell their hidden address.
    lidMapping.getLIDForPN = (number) => findHidden(number).catch(() => null);
    // What the library writes before it opens a message.
    lidMapping.storeLIDPNMappings = orBreakOff(session, lidMapping.storeLIDPNMappings.bind(lidMapping));
    return {
      ...encryption,
      migrateSession: orBreakOff(session, (from, to) => run(() => encryption.migrateSession(from, to))),
      injectE2ESession: (begun) => run(() => encryption.injectE2ESession(begun)),
      deleteSession: (addresses) => run(() => encryption.deleteSession(addresses)),
      encryptMessage: (message) => run(() => encryption.encryptMessage(message)),
      async decryptMessage(sealed) {
        const delivery = deliveries.get(sealed.ciphertext);
        // A connection that is over opens nothing more: the next one gets it too, and must not find its key used up.
        if (delivery && !delivery.socket.ws.isOpen) return new Promise<never>(() => {});
        let opened: Uint8Array | undefined;
        try {
          return await run(async () => {
            opened = await openMessage(encryption, keys, sealed);
            if (delivery) await keepOpened(session, delivery.stanza, opened, creds);
            return opened;
          });
        } catch (error) {
          if (opened) breakOff(session);
          // By itself the library would ask the sender for it again.
          else if (delivery && (await hasComeBefore(session, delivery.stanza, creds))) return nothing;
          throw error;
        }
      },
    };
  };
}

/** Keys that end the connection when the database cannot be read. */
export function watchedKeys(session: Session, keys: SignalKeyStore): SignalKeyStore {
  return { ...keys, get: orBreakOff(session, keys.get) as SignalKeyStore['get'] };
}

function orBreakOff<Input extends unknown[], Result>(
  session: Session,
  work: (...input: Input) => Result | Promise<Result>,
): (...input: Input) => Promise<Result> {
  return async (...input) => {
    try {
      return await work(...input);
    } catch (error) {
      breakOff(session);
      throw error;
    }
  };
}

/**
 * For a message that we fail to take. The library would refuse it, and WhatsApp never bring it again; without a connection
 * it comes with the next one.
 */
function breakOff({ socket }: Session): void {
  if (socket) void endSocket(socket, 'The login could not be read or written');
}

async function keepOpened(
  session: Session,
  stanza: BinaryNode,
  opened: Uint8Array,
  creds: AuthenticationCreds,
): Promise<void> {
  const copy = copyOf(session, stanza, opened, creds);
  if (!copy) return;
  await writeCopy(session, 'inbound-replay', copy.id, copy.sealed);
  session.keptMessages.add(copy.id);
}

/** Null for a message that is not shown, or that nobody could make sense of, however often it came. */
function copyOf(session: Session, stanza: BinaryNode, opened: Uint8Array, creds: AuthenticationCreds) {
  try {
    const item = messageOf(stanza, opened, creds);
    const historical = Boolean(stanza.attrs.offline);
    return isShown(item)
      ? { id: messageCopyId(item), sealed: sealCopy(session, { item, historical }) }
      : null;
  } catch {
    return null;
  }
}

async function hasComeBefore(session: Session, stanza: BinaryNode, creds: AuthenticationCreds) {
  const { repository } = session.needs;
  const item = messageOf(stanza, nothing, creds);
  // A copy goes when its message is stored.
  const copy = await repository.getSessionValue(session.id, 'inbound-replay', messageCopyId(item));
  return copy !== null || (await repository.findMessageByIdempotency(session.id, item.key.id)) !== null;
}
