import { randomUUID } from 'node:crypto';
import { insertIfAbsent } from '../engine/conditional-writes.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import type { DatabaseTimestamp } from '../engine/database-timestamp.ts';
import { dbTime, now } from '../records.ts';

/** The inbox of Meta's webhooks: what arrived is kept before it is worked on, once, until that has succeeded. */
export const metaWebhookEvents = {
  createMetaWebhookEvent,
  getMetaWebhookEvent,
  getMetaWebhookEventByHash,
  claimMetaWebhookEvent,
  listRecoverableMetaWebhookEvents,
  markMetaWebhookEventProcessed,
  markMetaWebhookEventFailed,
};

export interface MetaWebhookEvent {
  id: string;
  appConfigId: string;
  /** SHA-256 of the body as received. */
  eventHash: string;
  payloadCipher: string;
  status: 'pending' | 'processing' | 'processed' | 'failed';
  attempts: number;
  lastError: string | null;
  receivedAt: string;
  processingStartedAt: string | null;
  processedAt: string | null;
  updatedAt: string;
}

interface MetaWebhookEventRow {
  id: string;
  app_config_id: string;
  event_hash: string;
  payload_cipher: string;
  status: MetaWebhookEvent['status'];
  attempts: number;
  last_error: string | null;
  received_at: string;
  processing_started_at: string | null;
  processed_at: string | null;
  updated_at: string;
}

export function mapMetaWebhookEvent(row: MetaWebhookEventRow): MetaWebhookEvent {
  return {
    id: row.id,
    appConfigId: row.app_config_id,
    eventHash: row.event_hash,
    payloadCipher: row.payload_cipher,
    status: row.status,
    attempts: row.attempts,
    lastError: row.last_error,
    receivedAt: row.received_at,
    processingStartedAt: row.processing_started_at,
    processedAt: row.processed_at,
    updatedAt: row.updated_at,
  };
}

/** The event of this body, which may have been delivered before. */
async function createMetaWebhookEvent(
  handle: DatabaseTransaction,
  input: Pick<MetaWebhookEvent, 'appConfigId' | 'eventHash' | 'payloadCipher'>,
): Promise<MetaWebhookEvent> {
  const time = dbTime(now());
  await insertIfAbsent(
    handle,
    'meta_webhook_events',
    {
      id: randomUUID(),
      app_config_id: input.appConfigId,
      event_hash: input.eventHash,
      payload_cipher: input.payloadCipher,
      status: 'pending',
      attempts: 0,
      received_at: time,
      updated_at: time,
    },
    ['app_config_id', 'event_hash'],
  );
  const event = await getMetaWebhookEventByHash(handle, input.appConfigId, input.eventHash);
  if (!event) throw new Error('Meta webhook event was not persisted');
  return event;
}

async function getMetaWebhookEvent(
  handle: DatabaseTransaction,
  id: string,
): Promise<MetaWebhookEvent | null> {
  const { rows } = await handle.query<MetaWebhookEventRow>(
    'SELECT * FROM meta_webhook_events WHERE id = $1',
    [id],
  );
  return rows[0] ? mapMetaWebhookEvent(rows[0]) : null;
}

async function getMetaWebhookEventByHash(
  handle: DatabaseTransaction,
  appConfigId: string,
  eventHash: string,
): Promise<MetaWebhookEvent | null> {
  const { rows } = await handle.query<MetaWebhookEventRow>(
    'SELECT * FROM meta_webhook_events WHERE app_config_id = $1 AND event_hash = $2',
    [appConfigId, eventHash],
  );
  return rows[0] ? mapMetaWebhookEvent(rows[0]) : null;
}

export interface ClaimLimits {
  maxAttempts: number;
  /** Work that began no later than this was abandoned. */
  staleBefore: Date | string;
}

const claimable = `attempts < $1
  AND (status IN ('pending', 'failed') OR (status = 'processing' AND processing_started_at <= $2))`;

const claimableParams = ({ maxAttempts, staleBefore }: ClaimLimits): [number, DatabaseTimestamp] => [
  maxAttempts,
  dbTime(staleBefore),
];

/** Takes the event to work on it; null when somebody else does, or when it is done or given up. */
async function claimMetaWebhookEvent(
  database: Database,
  id: string,
  limits: ClaimLimits,
): Promise<MetaWebhookEvent | null> {
  return database.transaction(async (transaction) => {
    const { rows } = await transaction.query(
      `SELECT id FROM meta_webhook_events WHERE ${claimable} AND id = $3 FOR UPDATE`,
      [...claimableParams(limits), id],
    );
    if (rows.length === 0) return null;
    await transaction.query(
      `UPDATE meta_webhook_events SET status = 'processing', attempts = attempts + 1, last_error = NULL,
         processing_started_at = $2, processed_at = NULL, updated_at = $2
       WHERE id = $1`,
      [id, dbTime(now())],
    );
    return getMetaWebhookEvent(transaction, id);
  });
}

/** What is waiting to be claimed, the oldest first. */
async function listRecoverableMetaWebhookEvents(
  handle: DatabaseTransaction,
  { limit, ...limits }: ClaimLimits & { limit: number },
): Promise<MetaWebhookEvent[]> {
  const { rows } = await handle.query<MetaWebhookEventRow>(
    `SELECT * FROM meta_webhook_events WHERE ${claimable} ORDER BY received_at LIMIT $3`,
    [...claimableParams(limits), limit],
  );
  return rows.map(mapMetaWebhookEvent);
}

async function markMetaWebhookEventProcessed(handle: DatabaseTransaction, id: string): Promise<void> {
  await handle.query(
    `UPDATE meta_webhook_events SET status = 'processed', last_error = NULL, processed_at = $2, updated_at = $2
     WHERE id = $1 AND status = 'processing'`,
    [id, dbTime(now())],
  );
}

async function markMetaWebhookEventFailed(
  handle: DatabaseTransaction,
  id: string,
  error: string,
): Promise<void> {
  await handle.query(
    `UPDATE meta_webhook_events SET status = 'failed', last_error = $2, updated_at = $3
     WHERE id = $1 AND status = 'processing'`,
    [id, error.slice(0, 2000), dbTime(now())],
  );
}
