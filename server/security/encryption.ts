import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { DomainError } from '../../shared/domain-error.ts';
import { createFileOnce } from '../../tools/files/atomic-file.ts';
import { projectRoot } from '../../tools/runtime/roots.ts';

const CIPHER = 'aes-256-gcm';
const KEY_BYTES = 32;
const IV_BYTES = 12;
const TAG_BYTES = 16;

/** Seals every secret before it is stored. What one key sealed, no other opens: a lost key loses them all. */
export class EncryptionService {
  readonly #key: Buffer;

  constructor(key: Buffer) {
    this.#key = key;
  }

  /** Takes the configured master key, else that of the data root, which the first start makes. */
  static async create(
    settings: { sessionMasterKey?: string | undefined },
    directory: string = projectRoot,
  ): Promise<EncryptionService> {
    if (settings.sessionMasterKey) {
      const problem = 'SESSION_MASTER_KEY must decode to exactly 32 bytes';
      return new EncryptionService(readKey(settings.sessionMasterKey, problem));
    }
    const file = join(directory, '.data', 'dev-master.key');
    if (!existsSync(file)) createFileOnce(file, randomBytes(KEY_BYTES).toString('base64'));
    return new EncryptionService(readKey(await readFile(file, 'utf8'), 'Invalid development master key'));
  }

  encrypt(plaintext: string): string {
    const iv = randomBytes(IV_BYTES);
    const cipher = createCipheriv(CIPHER, this.#key, iv, { authTagLength: TAG_BYTES });
    const ciphertext = Buffer.concat([cipher.update(plaintext, 'utf8'), cipher.final()]);
    return JSON.stringify({
      version: 1,
      iv: iv.toString('base64'),
      tag: cipher.getAuthTag().toString('base64'),
      ciphertext: ciphertext.toString('base64'),
    });
  }

  /** Fails on a value that was changed or that another key sealed. */
  decrypt(value: string): string {
    const { version, iv, tag, ciphertext } = JSON.parse(value);
    if (version !== 1) throw new Error('Unsupported encrypted value version');
    const decipher = createDecipheriv(CIPHER, this.#key, Buffer.from(iv, 'base64'), {
      authTagLength: TAG_BYTES,
    });
    decipher.setAuthTag(Buffer.from(tag, 'base64'));
    return Buffer.concat([decipher.update(ciphertext, 'base64'), decipher.final()]).toString('utf8');
  }
}

/** Fails in words for the user, whom only a new login or key helps. */
export function openSecret(encryption: Pick<EncryptionService, 'decrypt'>, value: string): string {
  try {
    return encryption.decrypt(value);
  } catch (cause) {
    // It proves nothing about a message that was leaving at that moment: with a lower status it would count as not sent.
    const message = '已保存的登录或密钥无法读取，请退出登录后重新关联，或重新填写密钥';
    throw Object.assign(new DomainError('SECRET_UNREADABLE', 500, message), { cause });
  }
}

function readKey(base64: string, problem: string): Buffer {
  const key = Buffer.from(base64.trim(), 'base64');
  if (key.length !== KEY_BYTES) throw new Error(problem);
  return key;
}
