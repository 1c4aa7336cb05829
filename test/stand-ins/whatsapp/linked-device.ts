import { randomBytes } from 'node:crypto';
import { deflateSync } from 'node:zlib';
import {
  type BinaryNode,
  decodeBinaryNode,
  encodeBinaryNode,
  getBinaryNodeChild,
  getBinaryNodeChildren,
  jidDecode,
  NOISE_WA_HEADER,
  proto,
} from 'baileys';
import { addressForms } from '../../../shared/contacts/chat-address.ts';
import { DeviceLinking } from './device-linking.ts';
import { Handshake, type Transport } from './handshake.ts';
import { node } from './stanza.ts';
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
  readonly #linking: DeviceLinking;

  constructor(server: WhatsAppServer, line: Line) {
    this.#server = server;
    this.#line = line;
    this.#linking = new DeviceLinking(server, (stanza) => this.send(stanza));
  }

  // What the user does on the phone.

  /** The phone scans a code, if it is this device's. */
  takeScan(qr: string): void {
    if (qr.split(',')[1] === this.#noisePublic) this.#linking.scan(qr);
  }

  hasLoginOf(other: LinkedDevice): boolean {
    return this.#noisePublic === other.#noisePublic;
  }

  get hasPairingCode(): boolean {
    return this.#linking.hasCode;
  }

  typePairingCode(code: string): Promise<void> {
    return this.#linking.typeCode(code);
  }

  typeWrongPairingCode(): void {
    this.#linking.typeWrongCode();
  }

  unlink(): void {
    this.#server.linked.clear();
    this.send(node('stream:error', { code: '401' }, [node('conflict', { type: 'device_removed' })]));
  }

  /** Somebody connects with the same login. */
  replace(): void {
    this.send(node('stream:error', {}, [node('conflict', { type: 'replaced' })]));
  }

  // What arrives from WhatsApp.

  receipt(id: string, from: string, type?: 'read'): void {
    this.send(node('receipt', { id, from, t: '1', ...(type && { type }) }));
  }

  tellLock(): void {
    const data = { xwa2_notify_account_reachout_timelock: this.#server.lock };
    const attrs = { op_name: 'NotificationUserReachoutTimelockUpdate' };
    const update = node('update', attrs, Buffer.from(JSON.stringify({ data })));
    this.send(node('notification', { from: USER, id: 'lock', type: 'mex', t: '1' }, [update]));
  }

  /** A customer's phone or computer can't read a message, and asks for it once more. */
  askAgain(id: string, from: string): void {
    const retry = node('retry', { count: '1', id, t: '1', v: '1' });
    this.send(node('receipt', { id, from, t: '1', type: 'retry' }, [retry]));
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

  /** The same as a file, in which it comes when it is long. */
  async historyFile(history: proto.IHistorySync): Promise<void> {
    const packed = deflateSync(proto.HistorySync.encode(history).finish());
    const { url: _, ...file } = await this.#server.offerFile(packed, 'md-msg-hist');
    this.fromOwnPhone({
      type: proto.Message.ProtocolMessage.Type.HISTORY_SYNC_NOTIFICATION,
      historySyncNotification: { syncType: history.syncType as number, ...file },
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
    this.#sendPlain(encodeBinaryNode(message));
  }

  /** The same, right behind a stanza that nobody can read. */
  sendBehindGarbage(message: BinaryNode): void {
    this.#sendPlain(Buffer.from([0, 248, 5, 251]), encodeBinaryNode(message));
  }

  #sendPlain(...stanzas: Uint8Array[]): void {
    const transport = this.#transport;
    if (transport) this.#write(...stanzas.map((stanza) => transport.seal(stanza)));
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

  #write(...frames: Uint8Array[]): void {
    const parts = frames.flatMap((frame) => {
      const size = Buffer.alloc(3);
      size.writeUIntBE(frame.length, 0, 3);
      return [size, frame];
    });
    this.#line.send(Buffer.concat(parts));
  }

  async #handle(frame: Uint8Array): Promise<void> {
    if (this.#stage === 'hello') {
      this.#stage = 'finish';
      this.#write(this.#handshake.answerHello(frame, this.#server));
    } else if (this.#stage === 'finish' && this.#server.resets > 0) {
      this.#server.resets--;
      this.#server.resetLines();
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
      this.#server.replaceOthers(this);
      this.send(node('success', { t: this.#server.time, lid: `${this.#server.lid}:7@lid` }));
    } else {
      this.send(node('failure', { reason: '401' }));
    }
  }

  /** A message that the system sends. */
  async #accept(stanza: BinaryNode): Promise<void> {
    const server = this.#server;
    if (server.isDeaf) return;
    const { id = '', to = '' } = stanza.attrs;
    const answer = { class: 'message', id, from: to, t: server.time };
    const participants = getBinaryNodeChild(stanza, 'participants');
    const direct = getBinaryNodeChildren(stanza, 'enc');
    // A message is for all devices or for one.
    const error = participants && direct.length > 0 ? '479' : server.refusalOf(to);
    if (error) return this.send(node('ack', { ...answer, error }));
    const copies = getBinaryNodeChildren(participants, 'to').map((target) => ({
      jid: target.attrs.jid ?? '',
      enc: getBinaryNodeChild(target, 'enc'),
    }));
    for (const enc of direct) copies.push({ jid: to, enc });
    for (const { jid, enc } of copies) {
      const phone = server.phoneOf(jid);
      if (!phone || !enc) continue;
      const message = await phone.read(`${server.number}:7@${USER}`, enc);
      const own = message.deviceSentMessage?.message?.protocolMessage;
      const request = own?.peerDataOperationRequestMessage;
      if (request) server.phoneRequests.push({ id, request });
      else if (phone.number !== server.number) {
        server.received.push({ id, to, device: jidDecode(jid)?.device ?? 0, message });
      }
    }
    this.send(node('ack', answer));
  }

  async #answer(query: BinaryNode): Promise<void> {
    const server = this.#server;
    const id = query.attrs.id ?? '';
    const request = Array.isArray(query.content) ? query.content[0] : undefined;
    const reply = (...content: BinaryNode[]) =>
      this.send(node('iq', { from: USER, type: 'result', id }, content));

    const refuse = (code: string, text: string) =>
      this.send(node('iq', { from: USER, type: 'error', id }, [node('error', { code, text })]));

    if (request?.tag === 'link_code_companion_reg') {
      this.#linking.answer(request, reply, refuse);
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
      else refuse('404', 'item-not-found');
    } else if (query.attrs.xmlns === 'w:g2' && server.refusesGroups) {
      refuse('429', 'rate-overlimit');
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
    } else if (query.attrs.xmlns === 'w:mex') {
      const data = { xwa2_fetch_account_reachout_timelock: server.lock };
      reply(node('result', {}, Buffer.from(JSON.stringify({ data }))));
    } else if (query.attrs.xmlns === 'usync') {
      const question = getBinaryNodeChild(request, 'query');
      if (server.ignoresNumbers && getBinaryNodeChild(question, 'contact')) return;
      const isOwnerAsked = getBinaryNodeChild(question, 'lid') !== undefined;
      if (isOwnerAsked && server.ownerQuestion === 'refused') refuse('429', 'rate-overlimit');
      if (isOwnerAsked && server.ownerQuestion !== 'answered') return;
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
      node('devices', {}, [
        node(
          'device-list',
          {},
          Array.from(phone.devices, (id) => node('device', { id: String(id), 'key-index': '1' })),
        ),
      ]),
    ]);
  }
}
