import { createHmac, randomBytes } from 'node:crypto';
import { deflateSync } from 'node:zlib';
import {
  aesDecryptCTR,
  aesDecryptGCM,
  aesEncryptCTR,
  type BinaryNode,
  Curve,
  decodeBinaryNode,
  derivePairingCodeKey,
  encodeBinaryNode,
  getBinaryNodeChild,
  getBinaryNodeChildren,
  hkdf,
  jidDecode,
  NOISE_WA_HEADER,
  proto,
} from 'baileys';
import { addressForms } from '../../../shared/contacts/chat-address.ts';
import { Handshake, type Transport } from './handshake.ts';
import type { WhatsAppServer } from './whatsapp-server.ts';

const USER = 's.whatsapp.net';

/** The frames between the two sides; a plain stream of bytes. */
interface Line {
  send(data: Uint8Array): void;
  /** Without a goodbye, like a network that is gone. */
  cut(): void;
}

/** One connection of the system under test, and what WhatsApp and the user's phone do to it. */
export class LinkedDevice {
  readonly #server: WhatsAppServer;
  readonly #line: Line;
  readonly #handshake = new Handshake();
  #stage: 'hello' | 'finish' | 'open' = 'hello';
  #transport: Transport | undefined;
  #received: Buffer = Buffer.alloc(0);
  #isIntroduced = false;
  #work: Promise<unknown> = Promise.resolve();
  #noisePublic = '';
  readonly #codeRequest = Promise.withResolvers<BinaryNode>();
  #codeKeys: { ephemeral: ReturnType<typeof Curve.generateKeyPair>; companion: Buffer } | undefined;

  constructor(server: WhatsAppServer, line: Line) {
    this.#server = server;
    this.#line = line;
  }

  // What the user does on the phone.

  scan(qr: string): void {
    const [, noise = '', identity = '', secret = ''] = qr.slice(qr.indexOf('#') + 1).split(',');
    this.#acceptLink(noise, Buffer.from(identity, 'base64'), Buffer.from(secret, 'base64'));
  }

  async typePairingCode(code: string): Promise<void> {
    const request = await this.#codeRequest.promise;
    const wrapped = bytesOf(request, 'link_code_pairing_wrapped_companion_ephemeral_pub');
    const key = await derivePairingCodeKey(code, wrapped.subarray(0, 32));
    const companion = aesDecryptCTR(wrapped.subarray(48), key, wrapped.subarray(32, 48));
    const ephemeral = Curve.generateKeyPair();
    const [salt, iv] = [randomBytes(32), randomBytes(16)];
    const sealed = aesEncryptCTR(ephemeral.public, await derivePairingCodeKey(code, salt), iv);
    this.#codeKeys = { ephemeral, companion };
    this.send(
      node('notification', { from: USER, id: 'code', type: 'link_code_companion_reg' }, [
        node('link_code_companion_reg', {}, [
          node('link_code_pairing_ref', {}, randomBytes(8)),
          node('primary_identity_pub', {}, this.#server.identity.public),
          node('link_code_pairing_wrapped_primary_ephemeral_pub', {}, Buffer.concat([salt, iv, sealed])),
        ]),
      ]),
    );
  }

  unlink(): void {
    this.#server.linked.clear();
    this.send(node('stream:error', { code: '401' }, [node('conflict', { type: 'device_removed' })]));
  }

  // What arrives from WhatsApp.

  receipt(id: string, from: string, type?: 'read'): void {
    this.send(node('receipt', { id, from, t: '1', ...(type && { type }) }));
  }

  /** Earlier chats, as the phone hands them over. */
  history(history: proto.IHistorySync, notification: proto.Message.IHistorySyncNotification = {}): void {
    this.fromOwnPhone({
      type: proto.Message.ProtocolMessage.Type.HISTORY_SYNC_NOTIFICATION,
      historySyncNotification: {
        syncType: history.syncType as number,
        progress: history.progress ?? null,
        ...notification,
        initialHistBootstrapInlinePayload: deflateSync(proto.HistorySync.encode(history).finish()),
      },
    });
  }

  fromOwnPhone(protocolMessage: proto.Message.IProtocolMessage): void {
    const id = `P${randomBytes(6).toString('hex').toUpperCase()}`;
    const { number } = this.#server;
    this.#server.message(`${number}@${USER}`, id, { protocolMessage }, { category: 'peer' });
  }

  /** The phone's answer to the latest request. */
  answer(result: proto.Message.PeerDataOperationRequestResponseMessage.IPeerDataOperationResult): void {
    this.fromOwnPhone({
      type: proto.Message.ProtocolMessage.Type.PEER_DATA_OPERATION_REQUEST_RESPONSE_MESSAGE,
      peerDataOperationRequestResponseMessage: {
        stanzaId: this.#server.phoneRequests.at(-1)?.id ?? '',
        peerDataOperationResult: [result],
      },
    });
  }

  drop(): void {
    this.#line.cut();
  }

  send(message: BinaryNode): void {
    if (this.#transport) this.#write(this.#transport.seal(encodeBinaryNode(message)));
  }

  read(data: Buffer): void {
    const content = this.#isIntroduced ? data : data.subarray(NOISE_WA_HEADER.length);
    this.#isIntroduced = true;
    this.#received = Buffer.concat([this.#received, content]);
    while (this.#received.length >= 3) {
      const end = 3 + this.#received.readUIntBE(0, 3);
      if (this.#received.length < end) return;
      const frame = this.#received.subarray(3, end);
      this.#received = this.#received.subarray(end);
      this.#work = this.#work.then(() => this.#handle(frame));
    }
  }

  #write(data: Uint8Array): void {
    const size = Buffer.alloc(3);
    size.writeUIntBE(data.length, 0, 3);
    this.#line.send(Buffer.concat([size, data]));
  }

  async #handle(frame: Uint8Array): Promise<void> {
    if (this.#stage === 'hello') {
      this.#stage = 'finish';
      this.#write(this.#handshake.answerHello(frame, this.#server));
    } else if (this.#stage === 'finish') {
      this.#stage = 'open';
      const { noisePublic, login, transport } = this.#handshake.finish(frame);
      this.#noisePublic = noisePublic;
      this.#transport = transport;
      this.#greet(Boolean(login.devicePairingData));
    } else if (this.#transport) {
      const stanza = await decodeBinaryNode(this.#transport.open(frame));
      if (stanza.tag === 'iq' && stanza.attrs.type !== 'result') await this.#answer(stanza);
      if (stanza.tag === 'message') await this.#accept(stanza);
      if (stanza.tag === 'receipt') await this.#takeReceipt(stanza);
      if (stanza.tag === 'ack') this.#server.takeAck(stanza.attrs);
      const more = getBinaryNodeChild(stanza, 'offline_batch');
      if (more) this.#server.backlog.ask(Number(more.attrs.count));
    }
  }

  async #takeReceipt(receipt: BinaryNode): Promise<void> {
    const { id = '', type } = receipt.attrs;
    if (type === 'retry') await this.#server.sendAgain(id, receipt);
    else this.#server.confirm(id);
  }

  #greet(wantsLink: boolean): void {
    if (wantsLink) {
      const refs = Array.from({ length: 6 }, () =>
        node('ref', {}, Buffer.from(`2@${randomBytes(16).toString('base64url')}`)),
      );
      const attrs = { from: USER, type: 'set', id: 'pair', xmlns: 'md' };
      this.send(node('iq', attrs, [node('pair-device', {}, refs)]));
    } else if (this.#server.linked.has(this.#noisePublic)) {
      this.send(node('success', { t: this.#server.time, lid: `${this.#server.lid}:7@lid` }));
    } else {
      this.send(node('failure', { reason: '401' }));
    }
  }

  #acceptLink(noise: string, identity: Buffer, secret: Buffer): void {
    const server = this.#server;
    const details = proto.ADVDeviceIdentity.encode({ rawId: 1, timestamp: 1, keyIndex: 1 }).finish();
    const content = Buffer.concat([Buffer.from([6, 0]), details, identity]);
    const signed = proto.ADVSignedDeviceIdentity.encode({
      details,
      accountSignatureKey: server.identity.public,
      accountSignature: Curve.sign(server.identity.private, content),
    }).finish();
    const hmac = createHmac('sha256', secret).update(signed).digest();
    const proof = proto.ADVSignedDeviceIdentityHMAC.encode({ details: signed, hmac }).finish();
    server.linked.add(noise);
    server.deviceKeys = undefined;
    this.send(
      node('iq', { from: USER, type: 'set', id: 'linked', xmlns: 'md' }, [
        node('pair-success', {}, [
          node('device-identity', {}, proof),
          node('platform', { name: 'android' }),
          node('device', { jid: `${server.number}:7@${USER}`, lid: `${server.lid}:7@lid` }),
        ]),
      ]),
    );
    setTimeout(() => this.send(node('stream:error', { code: '515' })), 50);
  }

  /** A message that the system sends. */
  async #accept(stanza: BinaryNode): Promise<void> {
    const server = this.#server;
    if (server.isDeaf) return;
    const { id = '', to = '' } = stanza.attrs;
    const copies = getBinaryNodeChildren(getBinaryNodeChild(stanza, 'participants'), 'to').map((target) => ({
      jid: target.attrs.jid ?? '',
      enc: getBinaryNodeChild(target, 'enc'),
    }));
    for (const enc of getBinaryNodeChildren(stanza, 'enc')) copies.push({ jid: to, enc });
    for (const { jid, enc } of copies) {
      const phone = server.phoneOf(jid);
      if (!phone || !enc) continue;
      const message = await phone.read(`${server.number}:7@${USER}`, enc);
      const own = message.deviceSentMessage?.message?.protocolMessage;
      const request = own?.peerDataOperationRequestMessage;
      if (request) server.phoneRequests.push({ id, request });
      else if (phone.number !== server.number) server.received.push({ id, to, message });
    }
    const error = server.refuseWith;
    this.send(node('ack', { class: 'message', id, from: to, t: server.time, ...(error && { error }) }));
  }

  async #answer(query: BinaryNode): Promise<void> {
    const server = this.#server;
    const id = query.attrs.id ?? '';
    const request = Array.isArray(query.content) ? query.content[0] : undefined;
    const reply = (...content: BinaryNode[]) =>
      this.send(node('iq', { from: USER, type: 'result', id }, content));

    if (request?.tag === 'link_code_companion_reg') {
      reply();
      if (request.attrs.stage === 'companion_hello') this.#codeRequest.resolve(request);
      else this.#finishPairing(request);
    } else if (request?.tag === 'count') {
      const keys = getBinaryNodeChild(server.deviceKeys, 'list')?.content ?? [];
      reply(node('count', { value: String(keys.length) }));
    } else if (request?.tag === 'digest') {
      reply(node('digest'));
      server.backlog.begin((waiting) => this.send(waiting));
    } else if (request?.tag === 'media_conn') {
      const host = node('host', { hostname: 'web.whatsapp.com', maxContentLengthBytes: '99999999' });
      reply(node('media_conn', { auth: 'test', ttl: '300' }, [host]));
    } else if (request?.tag === 'remove-companion-device') {
      server.linked.clear();
      reply();
    } else if (query.attrs.xmlns === 'w:profile:picture') {
      const url = server.pictures.get(jidDecode(query.attrs.target)?.user ?? '');
      if (url) reply(node('picture', { url }));
      else {
        const error = node('error', { code: '404', text: 'item-not-found' });
        this.send(node('iq', { from: USER, type: 'error', id }, [error]));
      }
    } else if (query.attrs.xmlns === 'w:sync:app:state') {
      const collections = getBinaryNodeChildren(request, 'collection').map(({ attrs }) =>
        node('collection', { name: attrs.name ?? '', version: attrs.version ?? '0' }),
      );
      reply(node('sync', {}, collections));
    } else if (query.attrs.xmlns === 'encrypt' && query.attrs.type === 'set') {
      server.deviceKeys = query;
      reply();
    } else if (query.attrs.xmlns === 'encrypt' && request?.tag === 'key') {
      const users = getBinaryNodeChildren(request, 'user').map(({ attrs }) => attrs.jid ?? '');
      const bundles = await Promise.all(users.map((jid) => server.phoneOf(jid)?.keyBundle(jid)));
      reply(
        node(
          'list',
          {},
          bundles.filter((bundle) => bundle !== undefined),
        ),
      );
    } else if (query.attrs.xmlns === 'usync') {
      const users = getBinaryNodeChildren(getBinaryNodeChild(request, 'list'), 'user');
      reply(
        node('usync', {}, [
          node(
            'list',
            {},
            users.map((user) => this.#findUser(user)),
          ),
        ]),
      );
    } else {
      reply();
    }
  }

  #findUser(user: BinaryNode): BinaryNode {
    const contact = getBinaryNodeChild(user, 'contact');
    const asked = user.attrs.jid ?? String(contact?.content).replace('+', '');
    // Whoever asks for a number as people dial it is told the address under which it is known.
    const forms = user.attrs.jid ? [asked] : addressForms(asked);
    const phone = forms.map((form) => this.#server.phoneOf(form)).find(Boolean);
    const jid = user.attrs.jid ?? `${phone?.number ?? asked}@${USER}`;
    if (!phone) return node('user', { jid }, [node('contact', { type: 'out' })]);
    return node('user', { jid }, [
      node('contact', { type: 'in' }),
      node('lid', { val: `${phone.lid}@lid` }),
      node('devices', {}, [node('device-list', {}, [node('device', { id: '0' })])]),
    ]);
  }

  /** The phone's side of the last step of linking by pairing code. */
  #finishPairing(request: BinaryNode): void {
    const { identity } = this.#server;
    if (!this.#codeKeys) return;
    const { ephemeral, companion } = this.#codeKeys;
    const shared = Curve.sharedKey(ephemeral.private, companion);
    const bundle = bytesOf(request, 'link_code_pairing_wrapped_key_bundle');
    const info = 'link_code_pairing_key_bundle_encryption_key';
    const key = Buffer.from(hkdf(shared, 32, { salt: bundle.subarray(0, 32), info }));
    const opened = aesDecryptGCM(bundle.subarray(44), key, bundle.subarray(32, 44), Buffer.alloc(0));
    const companionIdentity = opened.subarray(0, 32);
    const parts = [shared, Curve.sharedKey(identity.private, companionIdentity), opened.subarray(64)];
    const secret = hkdf(Buffer.concat(parts), 32, { info: 'adv_secret' });
    this.#acceptLink(this.#noisePublic, companionIdentity, Buffer.from(secret));
  }
}

export function node(
  tag: string,
  attrs: BinaryNode['attrs'] = {},
  content?: BinaryNode['content'],
): BinaryNode {
  return { tag, attrs, ...(content !== undefined && { content }) };
}

function bytesOf(parent: BinaryNode, tag: string): Buffer {
  return Buffer.from(getBinaryNodeChild(parent, tag)?.content as Uint8Array);
}
