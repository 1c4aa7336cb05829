import { type OnStep, open } from './open-copy.ts';

/**
 * Attachments whose time ran out after the backup was made get it anew: the server would delete them at once, before
 * anybody has seen them again.
 */
export async function renewAttachments(root: string, onStep?: OnStep): Promise<object> {
  const database = await open(root, onStep);
  try {
    await database.query(
      `UPDATE messages SET media_expires_at = now() + (media_expires_at - created_at)
       WHERE media_storage_key IS NOT NULL AND media_expires_at <= now()`,
    );
  } finally {
    await database.close();
  }
  return {};
}
