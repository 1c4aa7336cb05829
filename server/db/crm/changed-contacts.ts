import type { DatabaseTransaction } from '../engine/database.ts';
import { parameterList } from '../engine/parameter-values.ts';

export const changedContacts = { findChangedContacts };

/**
 * For each of the ids that is a contact's, a conversation's or a message's, the contact; null where the conversation is gone.
 * It answers for all owners: whoever asks has to know that a row is somebody else's.
 */
async function findChangedContacts(
  handle: DatabaseTransaction,
  ids: readonly string[],
): Promise<Map<string, string | null>> {
  if (ids.length === 0) return new Map();
  const those = parameterList(ids, 1);
  const { rows } = await handle.query<{ id: string; contactId: string | null }>(
    `SELECT p.id, p.id AS "contactId" FROM contacts p WHERE p.id IN (${those})
     UNION ALL SELECT c.id, c.contact_id FROM conversations c WHERE c.id IN (${those})
     UNION ALL SELECT m.id, c.contact_id FROM messages m LEFT JOIN conversations c ON c.id = m.conversation_id
       WHERE m.id IN (${those})`,
    ids,
  );
  return new Map(rows.map(({ id, contactId }) => [id, contactId]));
}
