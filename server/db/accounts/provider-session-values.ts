import { upsertAll } from '../engine/conditional-writes.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import { dbTime, now } from '../records.ts';

/** The login state and the replay queues of WhatsApp Web accounts, as sealed texts by type and id. */
export const providerSessionValues = {
  getSessionValue,
  listSessionValues,
  setSessionValue,
  setSessionValues,
  deleteSessionValue,
  trimSessionValues,
};

async function getSessionValue(
  handle: DatabaseTransaction,
  accountId: string,
  keyType: string,
  keyId: string,
): Promise<string | null> {
  const { rows } = await handle.query<{ cipher_text: string }>(
    'SELECT cipher_text FROM provider_session_keys WHERE account_id = $1 AND key_type = $2 AND key_id = $3',
    [accountId, keyType, keyId],
  );
  return rows[0]?.cipher_text ?? null;
}

/** Those written first come first. */
async function listSessionValues(
  handle: DatabaseTransaction,
  accountId: string,
  keyType: string,
): Promise<{ keyId: string; cipherText: string }[]> {
  const { rows } = await handle.query<{ keyId: string; cipherText: string }>(
    `SELECT key_id AS "keyId", cipher_text AS "cipherText" FROM provider_session_keys
     WHERE account_id = $1 AND key_type = $2 ORDER BY updated_at, key_id`,
    [accountId, keyType],
  );
  return rows;
}

function setSessionValue(
  handle: DatabaseTransaction,
  accountId: string,
  keyType: string,
  keyId: string,
  cipherText: string,
): Promise<void> {
  return setSessionValues(handle, accountId, [{ keyType, keyId, cipherText }]);
}

export interface SessionValue {
  keyType: string;
  keyId: string;
  cipherText: string;
}

/** In one statement: a new login brings 800 values, which the disk would take long to write one by one. */
async function setSessionValues(
  handle: DatabaseTransaction,
  accountId: string,
  values: readonly SessionValue[],
): Promise<void> {
  if (values.length === 0) return;
  const rows = values.map(({ keyType, keyId, cipherText }) => ({
    account_id: accountId,
    key_type: keyType,
    key_id: keyId,
    cipher_text: cipherText,
    updated_at: dbTime(now()),
  }));
  const key = ['account_id', 'key_type', 'key_id'] as const;
  await upsertAll(handle, 'provider_session_keys', rows, key, ['cipher_text', 'updated_at']);
}

/** Deletes one value, or without type and id all values of the account. */
async function deleteSessionValue(
  handle: DatabaseTransaction,
  accountId: string,
  keyType?: string,
  keyId?: string,
): Promise<void> {
  if (keyType && keyId) {
    await handle.query(
      'DELETE FROM provider_session_keys WHERE account_id = $1 AND key_type = $2 AND key_id = $3',
      [accountId, keyType, keyId],
    );
  } else {
    await handle.query('DELETE FROM provider_session_keys WHERE account_id = $1', [accountId]);
  }
}

/** Leaves of a type the newest values, of which none was written before that time. */
async function trimSessionValues(
  handle: DatabaseTransaction,
  accountId: string,
  keyType: string,
  { most, since }: { most: number; since: string },
): Promise<void> {
  const ofType = 'account_id = $1 AND key_type = $2';
  const { rows } = await handle.query<{ updated_at: string }>(
    `SELECT updated_at FROM provider_session_keys WHERE ${ofType}
     ORDER BY updated_at DESC LIMIT 1 OFFSET ${Math.trunc(most)}`,
    [accountId, keyType],
  );
  const params = [accountId, keyType, dbTime(since)];
  await handle.query(`DELETE FROM provider_session_keys WHERE ${ofType} AND updated_at < $3`, params);
  if (!rows[0]) return;
  const tooMany = [accountId, keyType, dbTime(rows[0].updated_at)];
  await handle.query(`DELETE FROM provider_session_keys WHERE ${ofType} AND updated_at <= $3`, tooMany);
}
