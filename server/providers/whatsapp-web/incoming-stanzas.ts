import { type BinaryNode, isJidStatusBroadcast } from 'baileys';
import { absentMessageOf, keepAbsent } from './absent-messages.ts';
import { endSocket, type WhatsAppSocket } from './library.ts';
import type { Session } from './sessions.ts';

// What WhatsApp delivers is looked at here before the client library handles it, where that would lose messages.

/** To be called before anybody else listens for messages. */
export function watchDeliveries(session: Session, socket: WhatsAppSocket): void {
  const { ws, authState } = socket;
  const handlers = ws.listeners('CB:message');
  // What fails there is caught only if it comes back to who has called.
  const handOver = async (stanza: BinaryNode) => {
    await Promise.all(handlers.map((handle) => handle.call(ws, stanza)));
  };
  ws.removeAllListeners('CB:message');
  ws.on('CB:message', (stanza: BinaryNode) => {
    leaveOutUser(stanza);
    if (isJidStatusBroadcast(stanza.attrs.from ?? '')) return forget(socket, stanza);
    const absent = absentMessageOf(stanza, authState.creds);
    if (!absent) return handOver(stanza);
    return keepAbsent(session, absent).then(
      () => handOver(stanza),
      // WhatsApp brings it again with the next connection.
      () => endSocket(socket, 'A message could not be noted'),
    );
  });
  ws.on('CB:status', (stanza: BinaryNode) => forget(socket, stanza));
  askForAll(socket);
}

/**
 * What the user writes on the phone may come with the user's other address, too, which the library takes for the customer's: all
 * customers would become one, with the user's own number.
 */
function leaveOutUser({ attrs }: BinaryNode): void {
  if (!attrs.recipient) return;
  delete attrs.sender_pn;
  delete attrs.sender_lid;
}

/**
 * Contacts' status updates are shown nowhere. The library refuses each that it can't open, and doesn't know those of the new
 * form at all. WhatsApp then brings them first at every login, and holds back the customers' messages behind them.
 */
function forget(socket: WhatsAppSocket, statusUpdate: BinaryNode): void {
  // The line may be gone. The next one brings it again.
  socket.sendMessageAck(statusUpdate).catch(() => {});
}

const PORTION = 100;
const QUIET_MS = 100;

/**
 * What piled up while the device was away comes in portions, each of which has to be asked for. The library asks for the
 * first alone. How much there is in all is only WhatsApp's guess, so that nothing but its last word ends the asking.
 */
function askForAll({ ws, sendNode }: WhatsAppSocket): void {
  const request = { tag: 'offline_batch', attrs: { count: String(PORTION) } };
  const ask = () => {
    if (ws.isOpen) sendNode({ tag: 'ib', attrs: {}, content: [request] }).catch(() => {});
  };
  let nextRequest: NodeJS.Timeout | undefined;
  const take = (frame: BinaryNode | Uint8Array) => {
    if (frame instanceof Uint8Array || !frame.attrs.offline) return;
    clearTimeout(nextRequest);
    nextRequest = setTimeout(ask, QUIET_MS).unref();
  };
  ws.on('frame', take);
  ws.once('CB:ib,,offline', () => {
    clearTimeout(nextRequest);
    ws.off('frame', take);
  });
}
