import { createHmac, randomBytes } from 'node:crypto';
import {
  aesDecryptCTR,
  aesDecryptGCM,
  aesEncryptCTR,
  type BinaryNode,
  Curve,
  derivePairingCodeKey,
  getBinaryNodeChild,
  hkdf,
  proto,
} from 'baileys';
import { node } from './stanza.ts';
import type { WhatsAppServer } from './whatsapp-server.ts';

const USER = 's.whatsapp.net';
/** How a device may call itself that wants a pairing code. */
const deviceNames = /^(Chrome|Edge|Firefox|Opera|Safari) \((Windows|Mac OS|Linux)\)$/;

/** What WhatsApp and the user's phone do until a device is linked. */
export class DeviceLinking {
  readonly #server: WhatsAppServer;
  readonly #send: (stanza: BinaryNode) => void;
  /** It has been given a pairing code. */
  hasCode = false;
  #retiredSecret: string | undefined;
  readonly #codeRequest = Promise.withResolvers<BinaryNode>();
  #codeKeys: { ephemeral: ReturnType<typeof Curve.generateKeyPair>; companion: Buffer } | undefined;

  constructor(server: WhatsAppServer, send: (stanza: BinaryNode) => void) {
    this.#server = server;
    this.#send = send;
  }

  /** The device asks for a pairing code, or has got the phone's answer to one. */
  answer(
    request: BinaryNode,
    reply: (...content: BinaryNode[]) => void,
    refuse: (code: string, text: string) => void,
  ): void {
    if (request.attrs.stage !== 'companion_hello') {
      reply();
      void this.#finish(request);
    } else if (!deviceNames.test(bytesOf(request, 'companion_platform_display').toString())) {
      refuse('400', 'bad-request');
    } else if (this.#server.refusesPairing) {
      refuse('429', 'rate-overlimit');
    } else {
      reply(node('link_code_companion_reg', {}, [node('link_code_pairing_ref', {}, randomBytes(8))]));
      this.hasCode = true;
      this.#codeRequest.resolve(request);
    }
  }

  /** The first code that is scanned is retired: WhatsApp asks for one with another secret, which then links. */
  scan(qr: string): void {
    const [, noise = '', identity = '', secret = ''] = qr.slice(qr.indexOf('#') + 1).split(',');
    this.#retiredSecret ??= secret;
    if (secret === this.#retiredSecret) {
      this.#notify('companion_reg_refresh', node('companion_reg_refresh'));
      return;
    }
    this.#acceptLink(noise, Buffer.from(identity, 'base64'), Buffer.from(secret, 'base64'));
  }

  async typeCode(code: string): Promise<void> {
    const request = await this.#codeRequest.promise;
    const wrapped = bytesOf(request, 'link_code_pairing_wrapped_companion_ephemeral_pub');
    const key = await derivePairingCodeKey(code, wrapped.subarray(0, 32));
    const companion = aesDecryptCTR(wrapped.subarray(48), key, wrapped.subarray(32, 48));
    const ephemeral = Curve.generateKeyPair();
    const [salt, iv] = [randomBytes(32), randomBytes(16)];
    const sealed = aesEncryptCTR(ephemeral.public, await derivePairingCodeKey(code, salt), iv);
    this.#codeKeys = { ephemeral, companion };
    this.#notify(
      'link_code_companion_reg',
      node('link_code_companion_reg', { stage: 'primary_hello' }, [
        node('link_code_pairing_ref', {}, randomBytes(8)),
        node('primary_identity_pub', {}, this.#server.identity.public),
        node('link_code_pairing_wrapped_primary_ephemeral_pub', {}, Buffer.concat([salt, iv, sealed])),
      ]),
    );
  }

  /** After that, the phone wants a new one. */
  typeWrongCode(): void {
    this.#notify(
      'link_code_companion_reg',
      node('link_code_companion_reg', { stage: 'refresh_code' }, [
        node('link_code_pairing_ref', {}, randomBytes(8)),
      ]),
    );
  }

  #notify(type: string, content: BinaryNode): void {
    this.#send(node('notification', { from: USER, id: type, type, t: this.#server.time }, [content]));
  }

  #acceptLink(noise: string, identity: Buffer, secret: Buffer): void {
    const server = this.#server;
    if (server.wantsPasskey) {
      this.#notify('passkey_prologue_request', node('passkey_request_options', {}, Buffer.from('{}')));
      return;
    }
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
    this.#send(
      node('iq', { from: USER, type: 'set', id: 'linked', xmlns: 'md' }, [
        node('pair-success', {}, [
          node('device-identity', {}, proof),
          node('platform', { name: 'android' }),
          node('device', { jid: `${server.number}:7@${USER}`, lid: `${server.lid}:7@lid` }),
        ]),
      ]),
    );
    setTimeout(() => this.#send(node('stream:error', { code: '515' })), 50);
  }

  /** The phone's side of the last step of linking by pairing code. */
  async #finish(request: BinaryNode): Promise<void> {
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
    this.#acceptLink(
      bytesOf(await this.#codeRequest.promise, 'companion_server_auth_key_pub').toString('base64'),
      companionIdentity,
      Buffer.from(secret),
    );
  }
}

function bytesOf(parent: BinaryNode, tag: string): Buffer {
  return Buffer.from(getBinaryNodeChild(parent, tag)?.content as Uint8Array);
}
