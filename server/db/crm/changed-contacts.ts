import type { DatabaseTransaction } from '../engine/database.ts';
import { parameterList } from '../engine/parameter-values.ts';

export const changedContacts = { findChangedContacts };

/** So that nobody waits long for their turn. */
const IDS_AT_ONCE = 1000;

/**
 * For each of the ids that a row has whose contact can be told, this contact, and a customer's own id; null where its
 * chat is gone. It answers for all owners: whoever asks has to know that a row is somebody else's.
 */
async function findChangedContacts(
  handle: DatabaseTransaction,
  ids: readonly string[],
): Promise<Map<string, string | null>> {
  const found = new Map<string, string | null>();
  for (let start = 0; start < ids.length; start += IDS_AT_ONCE) {
    const some = ids.slice(start, start + IDS_AT_ONCE);
    const those = parameterList(some, 1);
    const { rows } = await handle.query<{ id: string; contactId: string | null }>(
      `SELECT p.id, p.id AS "contactId" FROM contacts p WHERE p.id IN (${those})
       UNION ALL SELECT k.id, k.id FROM customers k WHERE k.id IN (${those})
       UNION ALL SELECT c.id, c.contact_id FROM conversations c WHERE c.id IN (${those})
       UNION ALL SELECT h.id, h.contact_id FROM conversation_history_links h WHERE h.id IN (${those})
       UNION ALL SELECT m.id, COALESCE(c.contact_id, h.contact_id) FROM messages m
         LEFT JOIN conversations c ON c.id = m.conversation_id
         LEFT JOIN conversation_history_links h ON h.id = m.conversation_id
         WHERE m.id IN (${those})
       UNION ALL SELECT t.id, t.contact_id FROM workbench_client_tasks t WHERE t.id IN (${those})
       UNION ALL SELECT f.id, c.contact_id FROM conversation_followups f
         JOIN conversations c ON c.id = f.conversation_id WHERE f.id IN (${those})
       UNION ALL SELECT d.id, d.contact_id FROM workbench_documents d WHERE d.id IN (${those})
       UNION ALL SELECT s.id, c.contact_id FROM customer_sales_records s
         LEFT JOIN conversations c ON c.id = s.conversation_id WHERE s.id IN (${those})`,
      some,
    );
    for (const { id, contactId } of rows) found.set(id, contactId);
  }
  return found;
}
