import { randomBytes } from 'node:crypto';
import { readFile, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { newDataRoot } from '../../test/builders/api-process.ts';
import { EncryptionService, openSecret } from './encryption.ts';

let directory: string;
const keyFile = () => join(directory, '.data', 'dev-master.key');

beforeEach(() => {
  directory = newDataRoot();
});

test('what one start seals, the next opens', async () => {
  const first = await EncryptionService.create({}, directory);
  const texts = ['', '报价 💰 FOB Ningbo'];
  const sealed = texts.map((text) => first.encrypt(text));
  expect(first.encrypt('')).not.toBe(sealed[0]);

  const key = await readFile(keyFile(), 'utf8');
  await writeFile(keyFile(), `${key}\n`);
  const next = await EncryptionService.create({}, directory);
  expect(sealed.map((value) => next.decrypt(value))).toEqual(texts);

  const moved = await EncryptionService.create({ sessionMasterKey: key }, join(directory, 'elsewhere'));
  expect(moved.decrypt(sealed[1] ?? '')).toBe(texts[1]);
  await expect(stat(join(directory, 'elsewhere'))).rejects.toThrow('ENOENT');
});

test('refuses a value that was changed', () => {
  const service = new EncryptionService(randomBytes(32));
  const sealed = JSON.parse(service.encrypt('EAAG-token'));
  const flipped = (text: string) => {
    const bytes = Buffer.from(text, 'base64');
    bytes[0] = (bytes[0] ?? 0) ^ 1;
    return bytes.toString('base64');
  };
  for (const member of ['iv', 'tag', 'ciphertext']) {
    expect(() => service.decrypt(JSON.stringify({ ...sealed, [member]: flipped(sealed[member]) }))).toThrow();
  }
  // A shorter tag is valid for the cipher and easier to guess.
  const shortTag = Buffer.from(sealed.tag, 'base64').subarray(0, 12).toString('base64');
  expect(() => service.decrypt(JSON.stringify({ ...sealed, tag: shortTag }))).toThrow();
  expect(() => service.decrypt(JSON.stringify({ ...sealed, version: '1' }))).toThrow(
    'Unsupported encrypted value version',
  );
  expect(() => openSecret(new EncryptionService(randomBytes(32)), JSON.stringify(sealed))).toThrow(
    '已保存的登录或密钥无法读取',
  );
});

test('never replaces a key that it cannot use', async () => {
  const shortKey = randomBytes(24).toString('base64');
  await EncryptionService.create({}, directory);
  await writeFile(keyFile(), shortKey);
  await expect(EncryptionService.create({}, directory)).rejects.toThrow('Invalid development master key');
  expect(await readFile(keyFile(), 'utf8')).toBe(shortKey);
  await expect(EncryptionService.create({ sessionMasterKey: shortKey }, directory)).rejects.toThrow(
    'SESSION_MASTER_KEY must decode to exactly 32 bytes',
  );
});
