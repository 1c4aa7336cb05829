import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { type AuthenticationCreds, type BinaryNode, getBinaryNodeChild } from 'baileys';
import { type Clock, endsWithin } from '../../../tools/clock.ts';
import { isLinked, type WhatsAppSocket } from './library.ts';
import { endLogin, loginEndedText, openLoginWindow } from './login-window.ts';
import type { Session } from './sessions.ts';

// What WhatsApp says of the codes by which a phone is linked. The client library hears none of it.

const ANSWER_LIMIT_MS = 30_000;
const passkeyText =
  '这个 WhatsApp 账号要求用通行密钥（Passkey）关联设备，这里无法完成。请改用官方通道（Meta Cloud API）。';

/** Does what WhatsApp asks of a device while it is being linked. */
export function heedLinkNotices(session: Session, socket: WhatsAppSocket): void {
  const { ws, ev, authState } = socket;
  const { creds } = authState;
  let code: string | undefined;
  ev.on('connection.update', ({ qr }) => {
    code = qr ?? code;
  });

  function heed(type: string, react: (notice: BinaryNode) => void): void {
    ws.on(`CB:notification,type:${type}`, (notice: BinaryNode) => {
      if (session.socket !== socket || isLinked(creds)) return;
      // The library confirms a notice in the name of the device, which has none before a phone or a number is known.
      if (!creds.me) confirm(socket, notice);
      react(notice);
    });
  }
  const end = (text: string) => {
    endLogin(session, text).catch((error) => session.report('login', error));
  };

  // The phone has scanned the code, and WhatsApp wants one with another secret. That of a pairing code comes from the phone.
  heed('companion_reg_refresh', () => {
    if (!code || creds.me) return;
    ev.emit('creds.update', { advSecretKey: randomBytes(32).toString('base64') });
    session.info.codeRenewed = true;
    openLoginWindow(session, { isNew: true });
    ev.emit('connection.update', { qr: code });
  });
  // Only a browser on WhatsApp's own site can show a passkey.
  heed('passkey_prologue_request', () => {
    session.info.needsPasskey = true;
    end(passkeyText);
  });
  // A code was typed wrong, or for too long not at all: it is worth nothing any more.
  heed('link_code_companion_reg', (notice) => {
    const { stage } = getBinaryNodeChild(notice, 'link_code_companion_reg')?.attrs ?? {};
    if (stage === 'refresh_code') end(loginEndedText);
  });
}

function confirm({ sendNode }: WhatsAppSocket, { attrs }: BinaryNode): void {
  const { id = '', from = '', type = '' } = attrs;
  sendNode({ tag: 'ack', attrs: { id, to: from, class: 'notification', type } }).catch(() => {});
}

/** The library goes on writing the secret into its codes that it had when the connection began. */
export function currentLinkCode(qr: string, { advSecretKey }: AuthenticationCreds): string {
  const parts = qr.split(',');
  parts[3] = advSecretKey;
  return parts.join(',');
}

/**
 * A code for the phone with that number; nothing if WhatsApp refuses it. The library makes codes up by itself and doesn't
 * wait for an answer.
 */
export async function newPairingCode(
  socket: WhatsAppSocket,
  digits: string,
  clock: Clock,
): Promise<string | undefined> {
  const { ws, ended } = socket;
  const waiting = new AbortController();
  const { signal } = waiting;
  const answer = Promise.race([
    once(ws, 'CB:iq,,link_code_companion_reg', { signal }).then(() => 'taken'),
    once(ws, 'CB:iq,type:error', { signal }).then(() => 'refused'),
    ended,
  ]).catch(() => undefined);
  try {
    const code = await socket.requestPairingCode(digits);
    const verdict = (await endsWithin(clock, ANSWER_LIMIT_MS, answer)) ? await answer : undefined;
    if (!verdict) throw new Error('WhatsApp gave no answer');
    return verdict === 'taken' ? code : undefined;
  } finally {
    waiting.abort();
  }
}
