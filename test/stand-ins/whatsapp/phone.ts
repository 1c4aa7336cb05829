import {
  addTransactionCapability,
  type BinaryNode,
  DEFAULT_CONNECTION_CONFIG,
  encodeWAMessage,
  extractE2ESessionFromRetryReceipt,
  getBinaryNodeChild,
  getNextPreKeysNode,
  initAuthCreds,
  parseAndInjectE2ESessions,
  proto,
  type SignalDataSet,
  type SocketConfig,
  unpadRandomMax16,
} from 'baileys';
// It keeps the encryption from printing its keys.
import '../../../server/providers/whatsapp-web/library.ts';

const quiet: SocketConfig['logger'] = {
  level: 'silent',
  child: () => quiet,
  trace() {},
  debug() {},
  info() {},
  warn() {},
  error() {},
};

/** One device with its own end-to-end keys: a customer's, or the user's own phone. */
export class Phone {
  readonly number: string;
  /** The hidden identity, under which WhatsApp also knows the number. */
  readonly lid: string;
  /** Itself, and the computers that are linked to it. */
  readonly devices = new Set([0]);
  readonly #creds = initAuthCreds();
  readonly #values = new Map<string, unknown>();
  /** The devices that it has written to, by identity. */
  readonly #known = new Set<string>();
  readonly #keys = addTransactionCapability(
    {
      get: async (type, ids) => {
        const found = ids.filter((id) => this.#values.has(type + id));
        return Object.fromEntries(found.map((id) => [id, this.#values.get(type + id)])) as never;
      },
      set: async (data: SignalDataSet) => {
        for (const [type, entries] of Object.entries(data)) {
          for (const [id, value] of Object.entries(entries ?? {})) {
            if (value) this.#values.set(type + id, value);
            else this.#values.delete(type + id);
          }
        }
      },
    },
    quiet,
    { maxCommitRetries: 1, delayBetweenTriesMs: 1 },
  );
  readonly #signal = DEFAULT_CONNECTION_CONFIG.makeSignalRepository(
    { creds: this.#creds, keys: this.#keys },
    quiet,
    async () => [],
  );

  constructor(number: string, lid: string) {
    this.number = number;
    this.lid = lid;
  }

  /** What a device needs to write to this phone. */
  async keyBundle(jid: string): Promise<BinaryNode> {
    const { update, node: upload } = await getNextPreKeysNode({ creds: this.#creds, keys: this.#keys }, 1);
    Object.assign(this.#creds, update);
    return keyBundleOf(jid, upload);
  }

  /** Encrypts a message for a device that has offered these keys. It can be read once. */
  async write(jid: string, upload: BinaryNode, message: proto.IMessage): Promise<BinaryNode> {
    const identity = String(getBinaryNodeChild(upload, 'identity')?.content);
    if (!this.#known.has(identity)) {
      this.#known.add(identity);
      const list = { tag: 'list', attrs: {}, content: [keyBundleOf(jid, upload)] };
      await parseAndInjectE2ESessions({ tag: 'iq', attrs: {}, content: [list] }, this.#signal);
    }
    return this.#encrypt(jid, message);
  }

  /** For a device that could not read a message. When it asks for the second time, it brings new keys. */
  async writeAgain(jid: string, request: BinaryNode, message: proto.IMessage): Promise<BinaryNode> {
    const keys = extractE2ESessionFromRetryReceipt(request);
    if (keys?.preKey) {
      await this.#signal.injectE2ESession({ jid, session: { ...keys, preKey: keys.preKey } });
    }
    const sealed = await this.#encrypt(jid, message);
    const count = getBinaryNodeChild(request, 'retry')?.attrs.count ?? '';
    return { ...sealed, attrs: { ...sealed.attrs, count } };
  }

  async #encrypt(jid: string, message: proto.IMessage): Promise<BinaryNode> {
    const data = encodeWAMessage(proto.Message.fromObject(message));
    const { type, ciphertext } = await this.#signal.encryptMessage({ jid, data });
    return { tag: 'enc', attrs: { v: '2', type }, content: ciphertext };
  }

  async read(sender: string, { attrs, content }: BinaryNode): Promise<proto.Message> {
    const plain = await this.#signal.decryptMessage({
      jid: sender,
      type: attrs.type as 'msg',
      ciphertext: content as Uint8Array,
    });
    return proto.Message.decode(unpadRandomMax16(plain));
  }
}

/** What WhatsApp hands out of the keys that a device has uploaded: of the many, each to one phone only. */
function keyBundleOf(jid: string, upload: BinaryNode): BinaryNode {
  const keys = getBinaryNodeChild(upload, 'list')?.content;
  const key = Array.isArray(keys) ? keys.shift() : undefined;
  const parts = ['registration', 'type', 'identity', 'skey'].map((tag) => getBinaryNodeChild(upload, tag));
  return { tag: 'user', attrs: { jid }, content: [...parts, key].filter((part) => part !== undefined) };
}
