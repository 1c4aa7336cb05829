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
  jidNormalizedUser,
  type MediaType,
  proto,
  WA_CERT_DETAILS,
} from 'baileys';
import { type VerifyClientCallbackAsync, WebSocketServer } from 'ws';
import { certificate, certificateKey, trustStandIns } from '../certificate.ts';
import { answerFromAfar } from '../from-afar.ts';
import { Backlog } from './backlog.ts';
import { LinkedDevice } from './linked-device.ts';
import { Phone } from './phone.ts';
import { node } from './stanza.ts';

const FILES = 'https://web.whatsapp.com';

/**
 * WhatsApp for tests, with the user's phone and its customers behind it. It speaks the real protocol to the real client
 * library and is reached through a proxy of its own on this machine, under WhatsApp's own names: nothing of the system
 * under test is replaced, and nothing leaves.
 */
export class WhatsAppServer {
  /** Messages that left for a customer, as the customer's phone read them, which is device 0, and each computer. */
  readonly received: { id: string; to: string; device: number; message: proto.Message }[] = [];
  /** Where the system has tried to write to a customer, also when that was refused. */
  readonly tried: string[] = [];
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
  /** Whether the account writes to people's hidden addresses; one that was not moved there yet writes to their numbers. */
  isMoved = true;
  /** When the account may write to strangers again; set, it is refused there. */
  lockedUntil: Date | undefined;
  /** Whoever has written to the account. */
  readonly #writers = new Set<Phone | undefined>();
  /** The answer to an upload waits for it. */
  uploading: Promise<void> | undefined;
  /** While set, the line breaks in the middle of the answer to an upload. */
  breaksUploads = false;
  /** While set, nobody gets the list of groups. */
  refusesGroups = false;
  /** What comes of the question whose a number is. */
  ownerQuestion: 'answered' | 'refused' | 'unanswered' = 'answered';
  /** While set, nobody is told whether a number is on WhatsApp. */
  ignoresNumbers = false;
  /** While set, nobody gets a pairing code. */
  refusesPairing = false;
  /** Whether the user's phone can be linked with a passkey only. */
  wantsPasskey = false;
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
  /** While set, whoever connects gets an error page with this status, from the proxy or from WhatsApp itself. */
  errorPage: { from: 'proxy' | 'site'; status: number } | undefined;
  /** How many downloads break off in their middle from now on. */
  breaks = 0;
  /** While set, downloads stop in their middle and never go on. */
  isStuck = false;
  /** How many lines are reset in the middle of their login from now on. */
  resets = 0;
  connections = 0;
  /** How far its clock is ahead of this computer's. */
  aheadMs = 0;
  /** The keys that the system offers to those who write to it. */
  deviceKeys: BinaryNode | undefined;
  readonly #devices: LinkedDevice[] = [];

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
    const verifyClient: VerifyClientCallbackAsync = (_info, decide) => {
      const page = this.errorPage;
      decide(!page, page?.status);
    };
    new WebSocketServer({ server: this.#site, verifyClient }).on('connection', (socket) => {
      this.connections++;
      const device = new LinkedDevice(this, {
        send: (data) => socket.send(data),
        cut: () => socket.terminate(),
      });
      this.#devices.push(device);
      this.backlog.pause();
      socket.on('message', (data: Buffer) => device.read(Buffer.from(data)));
    });
    this.#proxy.on('connect', (_request, client: Socket) => {
      this.#clients.add(client);
      client.on('close', () => this.#clients.delete(client)).on('error', () => {});
      if (this.errorPage?.from === 'proxy') {
        const page = '<html>no way</html>';
        const head = `Content-Type: text/html\r\nContent-Length: ${page.length}\r\nConnection: close`;
        client.end(`HTTP/1.1 ${this.errorPage.status} No\r\n${head}\r\n\r\n${page}`);
        return;
      }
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

  resetLines(): void {
    for (const client of this.#clients) client.resetAndDestroy();
  }

  /** The system's latest connection. */
  get device(): LinkedDevice {
    const device = this.#devices.at(-1);
    if (!device) throw new Error('Nobody has connected');
    return device;
  }

  /** Of the connections with one login, the latest stays. */
  replaceOthers(latest: LinkedDevice): void {
    for (const device of this.#devices) {
      if (device !== latest && device.hasLoginOf(latest)) device.replace();
    }
  }

  /** The user types what a screen shows, whoever else has connected since. */
  async typePairingCode(code: string): Promise<void> {
    await this.#devices.findLast(({ hasPairingCode }) => hasPairingCode)?.typePairingCode(code);
  }

  /** The user's phone scans what a screen shows. */
  scan(qr: string): void {
    for (const device of this.#devices) device.takeScan(qr);
  }

  /** A number that is on WhatsApp. */
  addPhone(number: string, lid: string): void {
    const phone = new Phone(number, lid);
    this.#phones.set(number, phone).set(lid, phone);
  }

  /** The customer at that hidden identity links a computer, perhaps anew: it then has other keys. Gives its address. */
  addComputer(lid: string, device: number): string {
    const address = `${lid}:${device}@lid`;
    this.phoneOf(lid)?.devices.add(device);
    this.#phones.set(address, new Phone(this.phoneOf(lid)?.number ?? '', lid));
    return address;
  }

  phoneOf(jid: string): Phone | undefined {
    return this.#phones.get(jid) ?? this.#phones.get(jidDecode(jid)?.user ?? jid);
  }

  /** Somebody wants to write to this address. Gives the error code of a refusal. */
  refusalOf(to: string): string | undefined {
    const phone = this.phoneOf(jidNormalizedUser(to));
    if (phone?.number === this.number) return undefined;
    this.tried.push(to);
    if (this.refuseWith || !phone) return this.refuseWith;
    if (to.endsWith('@lid') !== this.isMoved) return this.isMoved ? '463' : '400';
    return this.lockedUntil && !this.#writers.has(phone) ? '463' : undefined;
  }

  /** The lock for first messages as the account is told of it, on request and when it changes. */
  get lock(): object {
    const end = this.lockedUntil?.getTime() ?? 0;
    return { is_active: end > 0, time_enforcement_ends: String(end / 1000), enforcement_type: 'DEFAULT' };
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
    this.#writers.add(this.phoneOf(from));
    const stanza = node(
      'message',
      { from, id, type: 'text', t, notify: 'Ana', ...this.#own(attrs), ...attrs },
      [content],
    );
    this.backlog.add(stanza);
  }

  /** What the user writes on the phone may come with both of the user's addresses, besides the customer's. */
  #own({ recipient = '' }: Record<string, string>): Record<string, string> {
    if (recipient.endsWith('@lid')) return { sender_pn: `${this.number}@s.whatsapp.net` };
    return recipient ? { sender_lid: `${this.lid}@lid` } : {};
  }

  confirm(id: string): void {
    this.confirmed.add(id);
    this.backlog.confirm(id);
  }

  /** The system has confirmed something, or refused it. */
  takeAck({ id = '', class: tag, error }: BinaryNode['attrs']): void {
    const awaited = this.backlog.tagOf(id);
    if (!awaited && tag === 'notification') this.confirmed.add(id);
    // Of what it asks for again there is a new copy on its way.
    if (awaited !== tag || this.unread.includes(id)) return;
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
      await this.uploading;
      const answer = JSON.stringify({ url: FILES + path, direct_path: path });
      if (!this.breaksUploads) response.end(answer);
      else response.writeHead(200, { 'content-length': 999 }).write(answer, () => response.destroy());
    } else if (path === '/sw.js') {
      response.end('"client_revision":1');
    } else {
      this.#sendFile(this.files.get(path), request, response);
    }
  }

  #sendFile(file: Buffer | undefined, request: IncomingMessage, response: ServerResponse): void {
    if (!file) return void response.writeHead(404).end();
    const start = Number(/^bytes=(\d+)-/.exec(request.headers.range ?? '')?.[1] ?? 0);
    const rest = file.subarray(start);
    response.writeHead(start > 0 ? 206 : 200, {
      'content-length': rest.length,
      ...(start > 0 && { 'content-range': `bytes ${start}-${file.length - 1}/${file.length}` }),
    });
    if (this.breaks === 0 && !this.isStuck) return void response.end(rest);
    response.write(rest.subarray(0, Math.ceil(rest.length / 2)), () => {
      if (this.isStuck) return;
      this.breaks--;
      response.destroy();
    });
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
