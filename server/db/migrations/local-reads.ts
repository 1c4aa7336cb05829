import type { DatabaseTransaction } from '../engine/database.ts';
import { parameterList } from '../engine/parameter-values.ts';
import { ensureColumn } from './mysql/schema-checks.ts';

const MARKED_AT_ONCE = 1000;
const definition = 'BOOLEAN NOT NULL DEFAULT false';

/** Notes for each message whether the user has yet to read it here; until now only chats counted unread ones. */
export async function migrateLocalReads(transaction: DatabaseTransaction): Promise<void> {
  if (transaction.kind === 'mysql') {
    await ensureColumn(transaction, 'messages', 'local_unread', definition);
  } else {
    await transaction.exec(`ALTER TABLE messages ADD COLUMN local_unread ${definition}`);
  }
  const { rows: conversations } = await transaction.query<{ id: string; unread_count: number | string }>(
    'SELECT id, unread_count FROM conversations WHERE unread_count > 0',
  );
  for (const { id, unread_count } of conversations) {
    const { rows } = await transaction.query<{ id: string }>(
      `SELECT id FROM messages WHERE conversation_id = $1 AND direction = 'inbound' AND imported = false
       ORDER BY occurred_at DESC, id DESC LIMIT ${Number(unread_count)}`,
      [id],
    );
    // Named one by one: MariaDB would look through the whole table for those that a subselect gives.
    for (let start = 0; start < rows.length; start += MARKED_AT_ONCE) {
      const unread = rows.slice(start, start + MARKED_AT_ONCE).map((message) => message.id);
      await transaction.query(
        `UPDATE messages SET local_unread = true WHERE id IN (${parameterList(unread, 1)})`,
        unread,
      );
    }
  }
}
