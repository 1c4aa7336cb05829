import {
  aesDecryptGCM,
  aesEncryptGCM,
  Curve,
  hkdf,
  NOISE_MODE,
  NOISE_WA_HEADER,
  proto,
  sha256,
} from 'baileys';

const EMPTY: Buffer = Buffer.alloc(0);

/** The sealed line that a handshake leaves behind. */
export interface Transport {
  open(sealed: Uint8Array): Buffer;
  seal(plain: Uint8Array): Buffer;
}

/** WhatsApp's half of the Noise handshake. */
export class Handshake {
  readonly #ephemeral = Curve.generateKeyPair();
  #hash: Buffer = Buffer.from(NOISE_MODE);
  #salt: Buffer = this.#hash;
  #key: Buffer = this.#hash;
  #used = 0;

  constructor() {
    this.#mixHash(NOISE_WA_HEADER);
  }

  answerHello(
    frame: Uint8Array,
    identity: { noiseKey: { public: Uint8Array; private: Uint8Array }; certificate: Uint8Array },
  ): Uint8Array {
    const { noiseKey, certificate } = identity;
    const client = proto.HandshakeMessage.decode(frame).clientHello?.ephemeral ?? EMPTY;
    this.#mixHash(client);
    this.#mixHash(this.#ephemeral.public);
    this.#mixKey(Curve.sharedKey(this.#ephemeral.private, client));
    const sealedKey = this.#encrypt(noiseKey.public);
    this.#mixKey(Curve.sharedKey(noiseKey.private, client));
    return proto.HandshakeMessage.encode({
      serverHello: {
        ephemeral: this.#ephemeral.public,
        static: sealedKey,
        payload: this.#encrypt(certificate),
      },
    }).finish();
  }

  /** Gives the device's key, and what it asks for: a login, or to be linked. */
  finish(frame: Uint8Array) {
    const { clientFinish } = proto.HandshakeMessage.decode(frame);
    const noisePublic = this.#decrypt(clientFinish?.static ?? EMPTY);
    this.#mixKey(Curve.sharedKey(this.#ephemeral.private, noisePublic));
    const login = proto.ClientPayload.decode(this.#decrypt(clientFinish?.payload ?? EMPTY));
    return { noisePublic: noisePublic.toString('base64'), login, transport: this.#transport() };
  }

  #transport(): Transport {
    const [read, write] = this.#derive(EMPTY);
    let received = 0;
    let sent = 0;
    return {
      open: (sealed) => aesDecryptGCM(sealed, read, counter(received++), EMPTY),
      seal: (plain) => aesEncryptGCM(plain, write, counter(sent++), EMPTY),
    };
  }

  #mixHash(data: Uint8Array): void {
    this.#hash = sha256(Buffer.concat([this.#hash, data]));
  }

  #mixKey(secret: Uint8Array): void {
    [this.#salt, this.#key] = this.#derive(secret);
    this.#used = 0;
  }

  #encrypt(plain: Uint8Array): Buffer {
    const sealed = aesEncryptGCM(plain, this.#key, counter(this.#used++), this.#hash);
    this.#mixHash(sealed);
    return sealed;
  }

  #decrypt(sealed: Uint8Array): Buffer {
    const plain = aesDecryptGCM(sealed, this.#key, counter(this.#used++), this.#hash);
    this.#mixHash(sealed);
    return plain;
  }

  #derive(secret: Uint8Array): [Buffer, Buffer] {
    const keys = Buffer.from(hkdf(Buffer.from(secret), 64, { salt: this.#salt, info: '' }));
    return [keys.subarray(0, 32), keys.subarray(32)];
  }
}

function counter(value: number): Buffer {
  const iv = Buffer.alloc(12);
  iv.writeUInt32BE(value, 8);
  return iv;
}
