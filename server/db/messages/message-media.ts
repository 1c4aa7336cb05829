import { cutText } from '../../../shared/text.ts';
import type { Message, MessageMedia } from '../../../shared/types.ts';
import { chatNow } from '../chat-time.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import { dbTime, requireOwner } from '../records.ts';
import { existingMessage } from './message-rows.ts';
import { messages } from './messages.ts';

/** An attachment's description, and where its local copy lies while there is one. */
export const messageMedia = {
  updateMessageMediaMetadata,
  updateMessageMediaStorage,
  getMessageMediaStorage,
  clearMessageMediaStorage,
  clearExpiredMessageMedia,
  listExpiredMessageMedia,
};

async function updateMessageMediaMetadata(
  handle: DatabaseTransaction,
  id: string,
  { fileName, mimeType, sizeBytes }: Pick<MessageMedia, 'fileName' | 'mimeType' | 'sizeBytes'>,
): Promise<Message> {
  await handle.query(
    `UPDATE messages SET media_file_name = $2, media_mime_type = $3, media_size_bytes = $4
     WHERE id = $1 AND revoked_at IS NULL`,
    [id, cutText(fileName, 512), cutText(mimeType, 191), sizeBytes],
  );
  return existingMessage(handle, id);
}

/** Notes a copy; the owner is null where the account is nobody's. A message that was revoked meanwhile takes none, and the caller deletes the file it has saved. */
async function updateMessageMediaStorage(
  handle: DatabaseTransaction,
  owner: string | null,
  id: string,
  storageKey: string,
  expiresAt: string,
): Promise<Message> {
  if (owner !== null) requireOwner(owner.trim());
  if ((await messages.getMessageOwnerUserId(handle, id)) !== owner) throw new Error('Message not found');
  await handle.query(
    `UPDATE messages SET media_storage_key = $2, media_expires_at = $3
     WHERE id = $1 AND revoked_at IS NULL`,
    [id, storageKey, dbTime(expiresAt)],
  );
  return existingMessage(handle, id);
}

const ownMessage = 'account_id IN (SELECT id FROM channel_accounts WHERE owner_user_id = $1) AND id = $2';

export interface StoredMedia {
  storageKey: string;
  fileName: string;
  mimeType: string;
}

async function getMessageMediaStorage(
  handle: DatabaseTransaction,
  owner: string,
  id: string,
): Promise<StoredMedia | null> {
  const { rows } = await handle.query<{ [Field in keyof StoredMedia]: string | null }>(
    `SELECT media_storage_key AS "storageKey", media_file_name AS "fileName", media_mime_type AS "mimeType"
     FROM messages WHERE ${ownMessage}`,
    [owner, id],
  );
  const { storageKey, fileName, mimeType } = rows[0] ?? {};
  return storageKey && fileName && mimeType ? { storageKey, fileName, mimeType } : null;
}

/** For a copy that is gone; the message still shows what was attached. */
async function clearMessageMediaStorage(
  handle: DatabaseTransaction,
  owner: string,
  id: string,
): Promise<void> {
  await handle.query(
    `UPDATE messages SET media_storage_key = NULL, media_expires_at = NULL WHERE ${ownMessage}`,
    [owner, id],
  );
}

/** The copies of all owners that may be deleted at that time. */
async function listExpiredMessageMedia(
  handle: DatabaseTransaction,
  time: string = chatNow(),
): Promise<{ id: string; storageKey: string }[]> {
  const { rows } = await handle.query<{ id: string; storageKey: string }>(
    `SELECT id, media_storage_key AS "storageKey" FROM messages
     WHERE media_storage_key IS NOT NULL AND media_expires_at <= $1`,
    [dbTime(time)],
  );
  return rows;
}

/** The same for one of those, after its copy was deleted. */
async function clearExpiredMessageMedia(handle: DatabaseTransaction, id: string): Promise<void> {
  await handle.query('UPDATE messages SET media_storage_key = NULL, media_expires_at = NULL WHERE id = $1', [
    id,
  ]);
}
