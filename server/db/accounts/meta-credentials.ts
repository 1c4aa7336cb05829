import type { MetaConfiguration } from '../../../shared/accounts/channel-access.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { retryTransaction } from '../engine/retry-transaction.ts';
import { dbTime, now, toBoolean } from '../records.ts';

export const metaCredentials = {
  listMetaConfigurations,
  getMetaConfiguration,
  getMetaCredentialSecret,
  getMetaCredentialByPhoneNumberId,
  upsertMetaConfiguration,
  updateMetaVerification,
  setMetaSendingEnabled,
  touchMetaWebhook,
};

/** What sending needs; the secrets in it are sealed. */
export interface MetaCredentialSecret extends MetaConfiguration {
  appId: string;
  appSecretCipher: string;
  webhookKey: string;
  accessTokenCipher: string;
  sendingEnabled: boolean;
  lastError: string | null;
}

interface MetaCredentialRow {
  account_id: string;
  app_config_id: string;
  waba_id: string;
  phone_number_id: string;
  access_token_cipher: string;
  access_token_mask: string;
  graph_api_version: string;
  display_phone_number: string | null;
  verified_name: string | null;
  quality_rating: string | null;
  sending_enabled: unknown;
  last_verified_at: string | null;
  last_webhook_at: string | null;
  last_error: string | null;
  updated_at: string;
  app_name: string;
  app_id: string;
  app_secret_cipher: string;
  webhook_key: string;
}

export function mapMetaConfiguration(row: MetaCredentialRow): MetaConfiguration {
  return {
    accountId: row.account_id,
    appConfigId: row.app_config_id,
    appName: row.app_name,
    wabaId: row.waba_id,
    phoneNumberId: row.phone_number_id,
    accessTokenMask: row.access_token_mask,
    graphApiVersion: row.graph_api_version,
    displayPhoneNumber: row.display_phone_number,
    verifiedName: row.verified_name,
    qualityRating: row.quality_rating,
    lastVerifiedAt: row.last_verified_at,
    lastWebhookAt: row.last_webhook_at,
    updatedAt: row.updated_at,
  };
}

function mapMetaCredentialSecret(row: MetaCredentialRow): MetaCredentialSecret {
  return {
    ...mapMetaConfiguration(row),
    appId: row.app_id,
    appSecretCipher: row.app_secret_cipher,
    webhookKey: row.webhook_key,
    accessTokenCipher: row.access_token_cipher,
    sendingEnabled: toBoolean(row.sending_enabled),
    lastError: row.last_error,
  };
}

const metaConfigurationSelect = `
  SELECT credential.*, app.name AS app_name, app.app_id, app.app_secret_cipher, app.webhook_key
  FROM meta_account_credentials credential
  JOIN meta_app_configs app ON app.id = credential.app_config_id`;

async function listMetaConfigurations(
  handle: DatabaseTransaction,
  owner: string,
): Promise<MetaConfiguration[]> {
  const { rows } = await handle.query<MetaCredentialRow>(
    `${metaConfigurationSelect} JOIN channel_accounts account ON account.id = credential.account_id
     WHERE account.owner_user_id = $1 ORDER BY credential.created_at`,
    [owner],
  );
  return rows.map(mapMetaConfiguration);
}

async function getMetaConfiguration(
  handle: DatabaseTransaction,
  owner: string,
  accountId: string,
): Promise<MetaConfiguration | null> {
  const { rows } = await handle.query<MetaCredentialRow>(
    `${metaConfigurationSelect} JOIN channel_accounts account ON account.id = credential.account_id
     WHERE credential.account_id = $1 AND account.owner_user_id = $2`,
    [accountId, owner],
  );
  return rows[0] ? mapMetaConfiguration(rows[0]) : null;
}

function getMetaCredentialSecret(
  handle: DatabaseTransaction,
  accountId: string,
): Promise<MetaCredentialSecret | null> {
  return findSecret(handle, 'account_id', accountId);
}

function getMetaCredentialByPhoneNumberId(
  handle: DatabaseTransaction,
  phoneNumberId: string,
): Promise<MetaCredentialSecret | null> {
  return findSecret(handle, 'phone_number_id', phoneNumberId);
}

async function findSecret(
  handle: DatabaseTransaction,
  column: 'account_id' | 'phone_number_id',
  value: string,
): Promise<MetaCredentialSecret | null> {
  const { rows } = await handle.query<MetaCredentialRow>(
    `${metaConfigurationSelect} WHERE credential.${column} = $1`,
    [value],
  );
  return rows[0] ? mapMetaCredentialSecret(rows[0]) : null;
}

interface MetaCredentialInput {
  accountId: string;
  appConfigId: string;
  wabaId: string;
  phoneNumberId: string;
  accessTokenCipher: string;
  accessTokenMask: string;
  graphApiVersion: string;
}

/**
 * Saves the account's credential and forgets what was verified with the one before. A phone number id that another
 * account uses is refused: an upsert would overwrite that account's credential on MySQL.
 */
async function upsertMetaConfiguration(
  database: Database,
  input: MetaCredentialInput,
): Promise<MetaConfiguration> {
  await retryTransaction(database, async (transaction) => {
    const { rows } = await transaction.query(
      'SELECT account_id FROM meta_account_credentials WHERE account_id = $1 FOR UPDATE',
      [input.accountId],
    );
    await transaction.query(
      rows.length > 0
        ? `UPDATE meta_account_credentials SET app_config_id = $2, waba_id = $3, phone_number_id = $4,
             access_token_cipher = $5, access_token_mask = $6, graph_api_version = $7, updated_at = $8,
             sending_enabled = 0, display_phone_number = NULL, verified_name = NULL, quality_rating = NULL,
             last_verified_at = NULL, last_error = NULL
           WHERE account_id = $1`
        : `INSERT INTO meta_account_credentials (account_id, app_config_id, waba_id, phone_number_id,
             access_token_cipher, access_token_mask, graph_api_version, sending_enabled, created_at, updated_at)
           VALUES ($1, $2, $3, $4, $5, $6, $7, 0, $8, $8)`,
      [
        input.accountId,
        input.appConfigId,
        input.wabaId,
        input.phoneNumberId,
        input.accessTokenCipher,
        input.accessTokenMask,
        input.graphApiVersion,
        dbTime(now()),
      ],
    );
  });
  return existingConfiguration(database, input.accountId);
}

interface MetaVerification {
  accountId: string;
  /** Whether Meta confirmed the number, so that sending may begin. */
  enabled: boolean;
  displayPhoneNumber?: string | null | undefined;
  verifiedName?: string | null | undefined;
  qualityRating?: string | null | undefined;
  error?: string | null | undefined;
}

/** What an earlier verification learned stays unless this one learned it anew. */
async function updateMetaVerification(
  handle: DatabaseTransaction,
  input: MetaVerification,
): Promise<MetaConfiguration> {
  const time = dbTime(now());
  await handle.query(
    `UPDATE meta_account_credentials SET sending_enabled = $2,
       display_phone_number = COALESCE($3, display_phone_number),
       verified_name = COALESCE($4, verified_name),
       quality_rating = COALESCE($5, quality_rating),
       last_verified_at = COALESCE($6, last_verified_at),
       last_error = $7, updated_at = $8
     WHERE account_id = $1`,
    [
      input.accountId,
      input.enabled ? 1 : 0,
      input.displayPhoneNumber,
      input.verifiedName,
      input.qualityRating,
      input.enabled ? time : null,
      input.error,
      time,
    ],
  );
  return existingConfiguration(handle, input.accountId);
}

async function existingConfiguration(
  handle: DatabaseTransaction,
  accountId: string,
): Promise<MetaConfiguration> {
  const { rows } = await handle.query<MetaCredentialRow>(
    `${metaConfigurationSelect} WHERE credential.account_id = $1`,
    [accountId],
  );
  if (!rows[0]) throw new Error('Meta configuration not found');
  return mapMetaConfiguration(rows[0]);
}

async function setMetaSendingEnabled(
  handle: DatabaseTransaction,
  accountId: string,
  enabled: boolean,
): Promise<void> {
  await handle.query(
    'UPDATE meta_account_credentials SET sending_enabled = $2, updated_at = $3 WHERE account_id = $1',
    [accountId, enabled ? 1 : 0, dbTime(now())],
  );
}

/** Notes that Meta has just reported something on this number. */
async function touchMetaWebhook(handle: DatabaseTransaction, accountId: string): Promise<void> {
  await handle.query(
    'UPDATE meta_account_credentials SET last_webhook_at = $2, updated_at = $2 WHERE account_id = $1',
    [accountId, dbTime(now())],
  );
}
