import {
  type AuthenticationCreds,
  type AuthenticationState,
  BufferJSON,
  initAuthCreds,
  proto,
  type SignalDataTypeMap,
} from 'baileys';
import type { SessionValue } from '../db/accounts/provider-session-values.ts';
import type { Repository } from '../db/repository.ts';
import { type EncryptionService, openSecret } from '../security/encryption.ts';
import { LoginWrites } from './whatsapp-web/login-writes.ts';

type Sealing = Pick<EncryptionService, 'encrypt' | 'decrypt'>;

/** The login of a linked device as the client library wants it, kept sealed with its account. */
export async function createEncryptedAuthState(
  accountId: string,
  repository: Pick<
    Repository,
    'getSessionValue' | 'setSessionValue' | 'setSessionValues' | 'deleteSessionValue'
  >,
  encryption: Sealing,
  writes = new LoginWrites(),
): Promise<{ state: AuthenticationState; saveCreds: () => Promise<void> }> {
  await writes.settled(accountId);
  const write = writes.writer(accountId);

  async function read<Value>(type: string, id: string): Promise<Value | null> {
    const sealed = await repository.getSessionValue(accountId, type, id);
    return sealed === null ? null : openValue<Value>(encryption, sealed);
  }

  const creds = (await read<AuthenticationCreds>('creds', 'main')) ?? initAuthCreds();
  if (creds.account) creds.account = proto.ADVSignedDeviceIdentity.fromObject(creds.account);

  const keys: AuthenticationState['keys'] = {
    async get<Type extends keyof SignalDataTypeMap>(type: Type, ids: string[]) {
      const found: Record<string, SignalDataTypeMap[Type]> = {};
      await Promise.all(
        ids.map(async (id) => {
          const value = await read<SignalDataTypeMap[Type]>(type, id);
          if (value !== null) found[id] = type === 'app-state-sync-key' ? syncKey(value) : value;
        }),
      );
      return found;
    },
    set(data) {
      const stored: SessionValue[] = [];
      const removed: [type: string, id: string][] = [];
      for (const [keyType, values] of Object.entries(data)) {
        for (const [keyId, value] of Object.entries(values ?? {})) {
          if (value === null || value === undefined) removed.push([keyType, keyId]);
          else stored.push({ keyType, keyId, cipherText: sealValue(encryption, value) });
        }
      }
      return write(async () => {
        await repository.setSessionValues(accountId, stored);
        for (const key of removed) await repository.deleteSessionValue(accountId, ...key);
      });
    },
    clear: () => writes.wipe(accountId, () => repository.deleteSessionValue(accountId)),
  };
  return {
    state: { creds, keys },
    // The library changes the credentials in place: what is written is how they are by then.
    saveCreds: () =>
      write(() => repository.setSessionValue(accountId, 'creds', 'main', sealValue(encryption, creds))),
  };
}

function syncKey<Value>(stored: Value): Value {
  return proto.Message.AppStateSyncKeyData.fromObject(stored as object) as Value;
}

/** Bytes stay bytes. Messages of the protocol come back as plain objects. */
export function sealValue(encryption: Sealing, value: unknown): string {
  return encryption.encrypt(JSON.stringify(value, BufferJSON.replacer));
}

export function openValue<Value>(encryption: Sealing, sealed: string): Value {
  return JSON.parse(openSecret(encryption, sealed), BufferJSON.reviver);
}
