import { chatTime, isChatTimeTold } from '../chat-time.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import { dbTime } from '../records.ts';

/** Further ahead of the channels' time than this is only what a wrong clock has left. */
const MOST_AHEAD_MS = 600_000;

/**
 * What we said while this computer had a wrong date may lie months ahead. It would stand below all that customers write until
 * then, as if they had been answered. So before the next message of its chat, which is locked, it comes back behind the last
 * one that has a possible time. Gives the time of the chat's newest message.
 */
export async function bringBackMisdated(
  transaction: DatabaseTransaction,
  conversationId: string,
  newestAt: string,
): Promise<string> {
  const latest = chatTime() + MOST_AHEAD_MS;
  if (!isChatTimeTold() || Date.parse(newestAt) <= latest) return newestAt;
  const { rows } = await transaction.query<{ at: string }>(
    `SELECT occurred_at AS at FROM messages WHERE conversation_id = $1 AND occurred_at <= $2
     ORDER BY occurred_at DESC LIMIT 1`,
    [conversationId, dbTime(latest)],
  );
  const at = rows[0] ? Date.parse(rows[0].at) + 1 : chatTime();
  const params = [conversationId, dbTime(latest), dbTime(at)];
  await transaction.query(
    `UPDATE messages SET occurred_at = $3, sent_at = CASE WHEN sent_at > $2 THEN $3 ELSE sent_at END
     WHERE conversation_id = $1 AND occurred_at > $2 AND direction = 'outbound' AND client_message_id IS NOT NULL`,
    params,
  );
  await transaction.query(
    `UPDATE followup_events SET occurred_at = $3
     WHERE conversation_id = $1 AND occurred_at > $2 AND kind IN ('message_out', 'quote_sent')`,
    params,
  );
  await transaction.query('UPDATE conversations SET last_message_at = $2 WHERE id = $1', [
    conversationId,
    dbTime(at),
  ]);
  return new Date(at).toISOString();
}
