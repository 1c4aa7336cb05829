import { proto } from 'baileys';
import { expect, test } from 'vitest';
import { buildAccount } from '../../test/builders/accounts.ts';
import { testDatabase } from '../../test/engines/test-database.ts';
import { Repository } from '../db/repository.ts';
import { EncryptionService } from '../security/encryption.ts';
import { LoginWrites } from './whatsapp-web/login-writes.ts';
import { createEncryptedAuthState } from './whatsapp-web-auth-store.ts';

const repository = new Repository(await testDatabase());
const encryption = new EncryptionService(Buffer.alloc(32, 1));

test('keeps the login of each account sealed, and gives back what was stored', async () => {
  const { id } = await buildAccount(repository.database);
  const first = await createEncryptedAuthState(id, repository, encryption);
  expect(first.state.creds.registered).toBe(false);
  expect(await repository.getSessionValue(id, 'creds', 'main')).toBeNull();
  first.state.creds.account = proto.ADVSignedDeviceIdentity.fromObject({ details: Buffer.from('device') });
  await first.saveCreds();
  const keyData = { keyData: Buffer.from('key'), timestamp: 5 };
  const session = Buffer.from('session');
  await first.state.keys.set({
    session: { ana: session, ben: session },
    'app-state-sync-key': { k: keyData },
  });
  await first.state.keys.set({ session: { ben: null } });

  const { state } = await createEncryptedAuthState(id, repository, encryption);
  expect(state.creds.noiseKey).toEqual(first.state.creds.noiseKey);
  expect(Buffer.from(state.creds.account?.details ?? []).toString()).toBe('device');
  expect(await state.keys.get('session', ['ana', 'ben', 'carl'])).toEqual({ ana: session });
  const { k } = await state.keys.get('app-state-sync-key', ['k']);
  expect(k).toBeInstanceOf(proto.Message.AppStateSyncKeyData);
  expect(Buffer.from(k?.keyData ?? []).toString()).toBe('key');
  const sealed = await repository.getSessionValue(id, 'creds', 'main');
  expect(JSON.parse(sealed ?? '')).toEqual({
    version: 1,
    iv: expect.any(String),
    tag: expect.any(String),
    ciphertext: expect.any(String),
  });
});

test('the newest value lands last, and nothing of an ended login comes back', async () => {
  const [account, other] = [await buildAccount(repository.database), await buildAccount(repository.database)];
  const writes = new LoginWrites();
  // The earlier a value is written, the longer its way to the database takes.
  let delayMs = 60;
  const slow = {
    getSessionValue: repository.getSessionValue,
    deleteSessionValue: repository.deleteSessionValue,
    setSessionValue: repository.setSessionValue,
    async setSessionValues(...values: Parameters<Repository['setSessionValues']>) {
      delayMs = Math.max(0, delayMs - 20);
      await new Promise((resolve) => setTimeout(resolve, delayMs));
      return repository.setSessionValues(...values);
    },
  };
  const { state } = await createEncryptedAuthState(account.id, slow, encryption, writes);
  const versions = ['one', 'two', 'three'].map((text) => Buffer.from(text));
  for (const session of versions) void state.keys.set({ session: { ana: session } });
  const next = await createEncryptedAuthState(account.id, slow, encryption, writes);
  expect(await next.state.keys.get('session', ['ana'])).toEqual({ ana: versions[2] });

  await repository.setSessionValue(other.id, 'creds', 'main', 'sealed');
  const late = [
    next.saveCreds(),
    next.state.keys.clear?.(),
    next.saveCreds(),
    state.keys.set({ session: { ana: versions[0] ?? null } }),
  ];
  await Promise.all(late);
  expect(await repository.listSessionValues(account.id, 'creds')).toEqual([]);
  expect(await repository.listSessionValues(account.id, 'session')).toEqual([]);
  expect(await repository.listSessionValues(other.id, 'creds')).toHaveLength(1);
});
