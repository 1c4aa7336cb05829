import type { DatabaseTransaction } from '../../../engine/database.ts';
import { databaseTimestamp } from '../../../engine/database-timestamp.ts';
import { confirmedSend } from '../confirmed-send.ts';

const columns = `m.id AS message_id, m.account_id, c.id AS conversation_id, p.customer_id, m.direction,
  COALESCE(m.sent_at, m.occurred_at) AS seen_at`;

/** No imported history, and no send in doubt. */
const contacts = `
  SELECT ${columns}, NULL AS quote_id
  FROM messages m
  JOIN conversations c ON c.id = m.conversation_id
  JOIN contacts p ON p.id = c.contact_id
  WHERE m.imported = false AND p.customer_id IS NOT NULL AND (
    (m.direction = 'inbound' AND m.status NOT IN ('failed', 'queued', 'sending', 'unknown'))
    OR (m.direction = 'outbound' AND ${confirmedSend('m')}))`;

const sentQuotations = `
  SELECT ${columns}, d.id AS quote_id
  FROM workbench_documents d
  JOIN messages m ON m.account_id = d.account_id AND m.conversation_id = d.conversation_id
  JOIN contacts p ON p.id = d.contact_id
  LEFT JOIN conversations c ON c.id = d.conversation_id
  WHERE d.type = 'QUOTATION' AND d.status = 'sent' AND m.id = d.message_id AND p.customer_id IS NOT NULL
    AND m.imported = false AND m.direction = 'outbound' AND ${confirmedSend('m')}`;

/**
 * Derives from all stored messages and sent quotations what happened with each customer, under the ids that the same
 * facts get when they are reported one by one. The database makes them by itself: there may be a million.
 */
export async function storePastFacts(transaction: DatabaseTransaction): Promise<void> {
  const [hash, ifStored] =
    transaction.kind === 'mysql'
      ? ['SHA2(source_key, 256)', 'ON DUPLICATE KEY UPDATE followup_events.id = followup_events.id']
      : ["encode(sha256(convert_to(source_key, 'UTF8')), 'hex')", 'ON CONFLICT DO NOTHING'];
  const id = `concat(substr(hash, 1, 8), '-', substr(hash, 9, 4), '-5', substr(hash, 14, 3), '-8',
    substr(hash, 18, 3), '-', substr(hash, 21, 12))`;
  for (const facts of [contacts, sentQuotations]) {
    await transaction.query(
      `INSERT INTO followup_events
         (id, customer_id, account_id, conversation_id, kind, occurred_at, source, quote_id, source_key, created_at)
       SELECT ${id}, customer_id, account_id, conversation_id, kind, seen_at, 'system', quote_id, source_key,
         $1::timestamptz
       FROM (
         SELECT keyed.*, ${hash} AS hash FROM (
           SELECT fact.*,
             CASE WHEN quote_id IS NOT NULL THEN 'quote_sent'
               WHEN direction = 'inbound' THEN 'message_in' ELSE 'message_out' END AS kind,
             CASE WHEN quote_id IS NOT NULL THEN concat('quote:', quote_id, ':', message_id)
               ELSE concat(direction, ':', message_id) END AS source_key
           FROM (${facts}) fact
         ) keyed
       ) hashed
       ${ifStored}`,
      [databaseTimestamp(new Date())],
    );
  }
}
