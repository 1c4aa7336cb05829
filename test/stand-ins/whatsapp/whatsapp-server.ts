import { createCipheriv, createHmac, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { createServer as createSite } from 'node:https';
import type { AddressInfo, Socket } from 'node:net';
import { buffer } from 'node:stream/consumers';
import {
  type BinaryNode,
  Curve,
  getMediaKeys,
  jidDecode,
  type MediaType,
  proto,
  WA_CERT_DETAILS,
} from 'baileys';
import { WebSocketServer } from 'ws';
import { certificate, certificateKey, trustStandIns } from '../certificate.ts';
import { answerFromAfar } from '../from-afar.ts';
import { Backlog } from './backlog.ts';
import { LinkedDevice, node } from './linked-device.ts';
import { Phone } from './phone.ts';

const FILES = 'https://web.whatsapp.com';

/**
 * WhatsApp for tests, with the user's phone and its customers behind it. It speaks the real protocol to the real client
 * library and is reached through a proxy of its own on this machine, under WhatsApp's own names: nothing of the system
 * under test is replaced, and nothing leaves.
 */
export class WhatsAppServer {
  /** Messages that left for a customer, as the customer's phone read them. */
  readonly received: { id: string; to: string; message: proto.Message }[] = [];
  /** Requests to the user's own phone: earlier history, whole history, a message again. */
  readonly phoneRequests: { id: string; request: proto.Message.IPeerDataOperationRequestMessage }[] = [];
  /** Ids of messages that were confirmed; WhatsApp never sends those again. */
  readonly confirmed = new Set<string>();
  readonly linked = new Set<string>();
  /** Addresses of profile pictures by number. */
  readonly pictures = new Map<string, string>();
  /** What it offers for download, by path. */
  readonly files = new Map<string, Buffer>();
  /** While set, every sent message is refused with this error code. */
  refuseWith: string | undefined;
  /** While set, what the system sends is lost on the way, like on a line that is dead and still looks open. */
  isDeaf = false;
  /** Ids of messages that the system could not read and asked for again. */
  readonly unread: string[] = [];
  /** While set, what is written to the system waits for `deliverWaiting`. */
  isHolding = false;
  /** While set, what has waited for the system goes on arriving: it is never told that this was all. */
  isBehind = false;
  /** `down` cuts every connection at once; `silent` takes it and never answers. */
  state: 'up' | 'down' | 'silent' = 'up';
  connections = 0;
  /** How far its clock is ahead of this computer's. */
  aheadMs = 0;
  /** The keys that the system offers to those who write to it. */
  deviceKeys: BinaryNode | undefined;
  #device: LinkedDevice | undefined;

  readonly number: string;
  readonly lid: string;
  readonly identity = Curve.generateKeyPair();
  readonly noiseKey = Curve.generateKeyPair();
  readonly certificate: Uint8Array;
  /** The key that a process must trust to talk to this server. */
  readonly rootKey: string;
  readonly #phones = new Map<string, Phone>();
  readonly backlog = new Backlog(this);
  readonly #sealed = new Map<
    string,
    { from: string; message: proto.IMessage; attrs: Record<string, string> }
  >();
  readonly #clients = new Set<Socket>();
  readonly #site = createSite({ cert: certificate, key: certificateKey }, (request, response) => {
    void this.#serve(request, response);
  });
  readonly #proxy = createServer();

  constructor(number = '8613800138000', lid = '99887766554433') {
    this.number = number;
    this.lid = lid;
    const [root, middle] = [Curve.generateKeyPair(), Curve.generateKeyPair()];
    this.rootKey = Buffer.from(root.public).toString('base64');
    this.certificate = proto.CertChain.encode({
      intermediate: certify(root, { serial: 1, issuerSerial: WA_CERT_DETAILS.SERIAL, key: middle.public }),
      leaf: certify(middle, { serial: 2, issuerSerial: 1, key: this.noiseKey.public }),
    }).finish();
    this.addPhone(number, lid);
    trustServer(this.rootKey);
  }

  /** Gives the address of the proxy through which it is reached. */
  async listen(): Promise<string> {
    new WebSocketServer({ server: this.#site }).on('connection', (socket) => {
      this.connections++;
      const device = new LinkedDevice(this, {
        send: (data) => socket.send(data),
        cut: () => socket.terminate(),
      });
      this.#device = device;
      this.backlog.pause();
      socket.on('message', (data: Buffer) => device.read(Buffer.from(data)));
    });
    this.#proxy.on('connect', (_request, client: Socket) => {
      this.#clients.add(client);
      client.on('close', () => this.#clients.delete(client)).on('error', () => {});
      if (this.state === 'down') client.destroy();
      if (this.state !== 'up') return;
      client.write('HTTP/1.1 200 Connection Established\r\n\r\n');
      answerFromAfar(client, () => this.#site.emit('connection', client));
    });
    this.#proxy.listen(0, '127.0.0.1');
    await once(this.#proxy, 'listening');
    return `http://127.0.0.1:${(this.#proxy.address() as AddressInfo).port}/`;
  }

  close(): void {
    this.#proxy.close();
    for (const client of this.#clients) client.destroy();
  }

  /** The system's latest connection. */
  get device(): LinkedDevice {
    if (!this.#device) throw new Error('Nobody has connected');
    return this.#device;
  }

  /** A number that is on WhatsApp. */
  addPhone(number: string, lid: string): void {
    const phone = new Phone(number, lid);
    this.#phones.set(number, phone).set(lid, phone);
  }

  phoneOf(jid: string): Phone | undefined {
    return this.#phones.get(jidDecode(jid)?.user ?? jid);
  }

  /** A message for the system. It is kept until it is confirmed, and brought again at the next login. */
  message(from: string, id: string, message: proto.IMessage, attrs: Record<string, string> = {}): void {
    this.#deliver(from, id, node('plaintext', {}, proto.Message.encode(message).finish()), attrs);
  }

  /** A contact's status update, for which the system has no key. */
  statusUpdate(participant: string, id: string, tag: 'message' | 'status' = 'message'): void {
    const attrs = { from: 'status@broadcast', participant, id, type: 'media', t: this.time };
    this.backlog.add(node(tag, attrs, [node('enc', { type: 'skmsg', v: '2' }, randomBytes(120))]));
  }

  /** A message whose content only the user's phone gets, like the first one of who clicked an advertisement. */
  absentMessage(from: string, id: string, attrs: Record<string, string> = {}): void {
    this.#deliver(from, id, node('unavailable'), attrs);
  }

  /** The same as a customer's phone really sends it: the system can read it once, and never again. */
  async sealedMessage(
    from: string,
    id: string,
    message: proto.IMessage,
    attrs: Record<string, string> = {},
  ): Promise<void> {
    if (!this.deviceKeys) throw new Error('The system has not offered any keys');
    this.#sealed.set(id, { from, message, attrs });
    const sealed = await this.phoneOf(from)?.write(this.#deviceAddress, this.deviceKeys, message);
    if (sealed) this.#deliver(from, id, sealed, attrs);
  }

  /** The system asks for a message again that it could not read. */
  async sendAgain(id: string, request: BinaryNode): Promise<void> {
    if (this.backlog.refuse(id)) return;
    this.confirm(id);
    this.unread.push(id);
    const { from = '', message = {}, attrs } = this.#sealed.get(id) ?? {};
    const sealed = await this.phoneOf(from)?.writeAgain(this.#deviceAddress, request, message);
    if (sealed) this.#deliver(from, id, sealed, attrs);
  }

  /** As it comes with everything, in seconds. */
  get time(): string {
    return String(Math.floor((Date.now() + this.aheadMs) / 1000));
  }

  get #deviceAddress(): string {
    return `${this.number}:7@s.whatsapp.net`;
  }

  #deliver(from: string, id: string, content: BinaryNode, attrs: Record<string, string> = {}): void {
    const t = this.time;
    const stanza = node('message', { from, id, type: 'text', t, notify: 'Ana', ...attrs }, [content]);
    this.backlog.add(stanza);
  }

  confirm(id: string): void {
    this.confirmed.add(id);
    this.backlog.confirm(id);
  }

  /** The system has confirmed something, or refused it. */
  takeAck({ id = '', class: tag, error }: BinaryNode['attrs']): void {
    // Of what it asks for again there is a new copy on its way.
    if (this.backlog.tagOf(id) !== tag || this.unread.includes(id)) return;
    if (!error || !this.backlog.refuse(id)) this.confirm(id);
  }

  /** Encrypts a file as a customer's phone does and offers it; gives what the message says of it. */
  async offerFile(bytes: Buffer, type: MediaType) {
    const mediaKey = randomBytes(32);
    const { iv, cipherKey, macKey } = await getMediaKeys(mediaKey, type);
    const cipher = createCipheriv('aes-256-cbc', cipherKey, iv);
    const sealed = Buffer.concat([cipher.update(bytes), cipher.final()]);
    const mac = createHmac('sha256', macKey ?? '')
      .update(iv)
      .update(sealed)
      .digest()
      .subarray(0, 10);
    const path = `/files/${randomBytes(8).toString('hex')}`;
    this.files.set(path, Buffer.concat([sealed, mac]));
    return { url: FILES + path, directPath: path, mediaKey, fileLength: bytes.length };
  }

  async #serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const path = (request.url ?? '').replace(/\?.*/, '');
    if (request.method === 'POST') {
      this.files.set(path, await buffer(request));
      response.end(JSON.stringify({ url: FILES + path, direct_path: path }));
    } else if (path === '/sw.js') {
      response.end('"client_revision":1');
    } else {
      const file = this.files.get(path);
      response.writeHead(file ? 200 : 404).end(file);
    }
  }
}

/** Makes this process take the server with that key for WhatsApp. */
export function trustServer(rootKey: string): void {
  trustStandIns();
  WA_CERT_DETAILS.PUBLIC_KEY.set(Buffer.from(rootKey, 'base64'));
}

function certify(signer: { private: Uint8Array }, details: proto.CertChain.NoiseCertificate.IDetails) {
  const encoded = proto.CertChain.NoiseCertificate.Details.encode(details).finish();
  return { details: encoded, signature: Curve.sign(signer.private, encoded) };
}
