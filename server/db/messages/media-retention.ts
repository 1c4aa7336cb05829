import type { MediaRetentionPolicy } from '../../../shared/types.ts';
import { chatTime } from '../chat-time.ts';
import { insertIfAbsent, upsert } from '../engine/conditional-writes.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import { dbTime, now } from '../records.ts';

/** How long an owner keeps local copies of attachments. */
export const mediaRetention = { getMediaRetentionPolicy, updateMediaRetentionPolicy, extendRetainedMedia };

const initialDays = 90;
const dayMs = 86_400_000;

async function getMediaRetentionPolicy(
  handle: DatabaseTransaction,
  owner: string,
): Promise<MediaRetentionPolicy> {
  const stored = await select(handle, owner);
  if (stored) return stored;
  const initial: MediaRetentionPolicy = { mode: 'days', days: initialDays, updatedAt: now() };
  await insertIfAbsent(handle, 'media_retention_settings', policyRow(owner, initial), ['id']);
  return (await select(handle, owner)) ?? initial;
}

async function select(handle: DatabaseTransaction, id: string): Promise<MediaRetentionPolicy | null> {
  const { rows } = await handle.query<MediaRetentionPolicy>(
    `SELECT mode, retention_days AS days, updated_at AS "updatedAt" FROM media_retention_settings WHERE id = $1`,
    [id],
  );
  return rows[0] ?? null;
}

async function updateMediaRetentionPolicy(
  handle: DatabaseTransaction,
  mode: MediaRetentionPolicy['mode'],
  days: number,
  owner: string,
): Promise<MediaRetentionPolicy> {
  const policy = { mode, days, updatedAt: now() };
  const row = policyRow(owner, policy);
  await upsert(handle, 'media_retention_settings', row, ['id'], ['mode', 'retention_days', 'updated_at']);
  return policy;
}

function policyRow(id: string, { mode, days, updatedAt }: MediaRetentionPolicy) {
  return { id, mode, retention_days: days, updated_at: dbTime(updatedAt) };
}

/**
 * Keeps every copy of the owner for at least these days after its message was stored; shortens none. One that had no end, such
 * as the file of an imported chat, may lie there for longer than that already: it gets the days from now on.
 */
async function extendRetainedMedia(handle: DatabaseTransaction, owner: string, days: number): Promise<void> {
  const { rows } = await handle.query<{ id: string; created_at: string; media_expires_at: string | null }>(
    `SELECT m.id, m.created_at, m.media_expires_at
     FROM messages m JOIN channel_accounts a ON a.id = m.account_id
     WHERE a.owner_user_id = $1 AND m.media_storage_key IS NOT NULL AND m.revoked_at IS NULL`,
    [owner],
  );
  for (const { id, created_at, media_expires_at } of rows) {
    const begin = media_expires_at ? Date.parse(created_at) : chatTime();
    const expiresAt = begin + days * dayMs;
    if (media_expires_at && Date.parse(media_expires_at) >= expiresAt) continue;
    await handle.query(
      'UPDATE messages SET media_expires_at = $2 WHERE id = $1 AND media_storage_key IS NOT NULL',
      [id, dbTime(expiresAt)],
    );
  }
}
