import { randomUUID } from 'node:crypto';
import type { MetaApp } from '../../../shared/accounts/channel-access.ts';
import { insertRow } from '../engine/conditional-writes.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import { dbTime, now } from '../records.ts';

export const metaApps = {
  listMetaApps,
  getMetaApp,
  getMetaAppByAppId,
  getMetaAppSecretByWebhookKey,
  createMetaApp,
};

/** What the receiver of webhooks needs besides: the sealed app secret, and the digest of the verify token. */
interface MetaAppSecret extends MetaApp {
  appSecretCipher: string;
  verifyTokenDigest: string;
}

interface MetaAppRow {
  id: string;
  name: string;
  app_id: string;
  app_secret_cipher: string;
  app_secret_mask: string;
  verify_token_digest: string;
  verify_token_mask: string;
  webhook_key: string;
  created_at: string;
  updated_at: string;
}

export function mapMetaApp(row: MetaAppRow): MetaApp {
  return {
    id: row.id,
    name: row.name,
    appId: row.app_id,
    appSecretMask: row.app_secret_mask,
    verifyTokenMask: row.verify_token_mask,
    webhookKey: row.webhook_key,
    webhookPath: `/api/webhooks/meta/${row.webhook_key}`,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  };
}

async function listMetaApps(handle: DatabaseTransaction, owner: string): Promise<MetaApp[]> {
  const { rows } = await handle.query<MetaAppRow>(
    'SELECT * FROM meta_app_configs WHERE owner_user_id = $1 ORDER BY created_at',
    [owner],
  );
  return rows.map(mapMetaApp);
}

function getMetaApp(handle: DatabaseTransaction, owner: string, id: string): Promise<MetaApp | null> {
  return findMetaApp(handle, 'id', owner, id);
}

/** By the id that Meta gave the app. */
function getMetaAppByAppId(
  handle: DatabaseTransaction,
  owner: string,
  appId: string,
): Promise<MetaApp | null> {
  return findMetaApp(handle, 'app_id', owner, appId);
}

async function findMetaApp(
  handle: DatabaseTransaction,
  column: 'id' | 'app_id',
  owner: string,
  value: string,
): Promise<MetaApp | null> {
  const { rows } = await handle.query<MetaAppRow>(
    `SELECT * FROM meta_app_configs WHERE ${column} = $1 AND owner_user_id = $2`,
    [value, owner],
  );
  return rows[0] ? mapMetaApp(rows[0]) : null;
}

async function getMetaAppSecretByWebhookKey(
  handle: DatabaseTransaction,
  webhookKey: string,
): Promise<MetaAppSecret | null> {
  const { rows } = await handle.query<MetaAppRow>('SELECT * FROM meta_app_configs WHERE webhook_key = $1', [
    webhookKey,
  ]);
  const row = rows[0];
  if (!row) return null;
  return {
    ...mapMetaApp(row),
    appSecretCipher: row.app_secret_cipher,
    verifyTokenDigest: row.verify_token_digest,
  };
}

export interface NewMetaApp {
  name: string;
  appId: string;
  appSecretCipher: string;
  appSecretMask: string;
  verifyTokenDigest: string;
  verifyTokenMask: string;
  webhookKey: string;
  ownerUserId: string;
}

async function createMetaApp(handle: DatabaseTransaction, input: NewMetaApp): Promise<MetaApp> {
  const id = randomUUID();
  const time = dbTime(now());
  await insertRow(handle, 'meta_app_configs', {
    id,
    owner_user_id: input.ownerUserId,
    name: input.name,
    app_id: input.appId,
    app_secret_cipher: input.appSecretCipher,
    app_secret_mask: input.appSecretMask,
    verify_token_digest: input.verifyTokenDigest,
    verify_token_mask: input.verifyTokenMask,
    webhook_key: input.webhookKey,
    created_at: time,
    updated_at: time,
  });
  const app = await getMetaApp(handle, input.ownerUserId, id);
  if (!app) throw new Error('Meta app was not persisted');
  return app;
}
