import type { DatabaseTransaction } from '../../engine/database.ts';
import { ensureColumn } from '../../engine/mysql-schema.ts';
import { parameterList } from '../../engine/parameter-values.ts';
import { inSets } from './sets.ts';

const definition = 'BOOLEAN NOT NULL DEFAULT false';

/** Notes for each message whether the user has yet to read it here; until now only chats counted unread ones. */
export async function migrateLocalReads(transaction: DatabaseTransaction): Promise<void> {
  if (transaction.kind === 'mysql') {
    await ensureColumn(transaction, 'messages', 'local_unread', definition);
  } else {
    await transaction.exec(`ALTER TABLE messages ADD COLUMN local_unread ${definition}`);
  }
  const { rows } = await transaction.query<{ id: string }>(
    `SELECT id FROM (
       SELECT m.id, c.unread_count,
         row_number() OVER (PARTITION BY m.conversation_id ORDER BY m.occurred_at DESC, m.id DESC) AS place
       FROM conversations c JOIN messages m ON m.conversation_id = c.id
       WHERE c.unread_count > 0 AND m.direction = 'inbound' AND m.imported = false
     ) received WHERE place <= unread_count`,
  );
  const unread = rows.map(({ id }) => id);
  // Named one by one: MariaDB would look through the whole table for those that a subselect gives.
  await inSets(unread, async (ids) => {
    await transaction.query(
      `UPDATE messages SET local_unread = true WHERE id IN (${parameterList(ids, 1)})`,
      ids,
    );
  });
}
