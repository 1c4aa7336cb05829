import type { DatabaseTransaction } from '../engine/database.ts';
import type { SqlValue } from '../engine/parameter-values.ts';
import { dbTime } from '../records.ts';

const MINUTE_MS = 60_000;
/** What was sent from here has the time of this computer, and in the export that of the phone. */
export const CLOCKS_APART_MS = 2000;
/** No further from the phone's time is that of the same message in an export, which may leave the seconds out. */
export const LONGEST_APART_MS = MINUTE_MS + CLOCKS_APART_MS;

/** An export leaves blank lines and marks out. */
export const exportedText = (body: string) => body.replace(/[\s\u200e\u200f]+/g, ' ').trim();

type TextRow = Record<string, SqlValue> & { id: string; body: string };

/**
 * A phone hands over words that the user has imported from its file before. That copy becomes the phone's message, and keeps
 * its id. Gives it, or nothing where there is no copy. Files stay apart: nobody could tell two pictures of one minute.
 */
export async function takeOverImported(
  transaction: DatabaseTransaction,
  { id: _new, ...row }: TextRow,
  occurredAt: string,
): Promise<string | undefined> {
  const time = Date.parse(occurredAt);
  const at = (ms: number) => dbTime(new Date(ms).toISOString());
  const { rows } = await transaction.query<{ id: string; body: string; occurredAt: string }>(
    `SELECT id, body, occurred_at AS "occurredAt" FROM messages
     WHERE conversation_id = $1 AND occurred_at > $2 AND occurred_at < $3 AND imported = true AND direction = $4
       AND NOT EXISTS (SELECT 1 FROM messages WHERE account_id = $5 AND provider_message_id = $6)
     ORDER BY occurred_at DESC, id`,
    [
      row.conversation_id,
      at(time - MINUTE_MS),
      at(time + CLOCKS_APART_MS),
      row.direction,
      row.account_id,
      row.provider_message_id,
    ],
  );
  const alike = rows.filter((one) => {
    // Android phones leave the seconds out.
    const isThen = one.occurredAt.endsWith(':00.000Z') || Date.parse(one.occurredAt) > time - CLOCKS_APART_MS;
    return isThen && exportedText(one.body) === exportedText(row.body);
  });
  // The next minute may have another one, with a copy of its own.
  const exact = [time, time - (time % MINUTE_MS)];
  const copy = alike.find((one) => exact.includes(Date.parse(one.occurredAt))) ?? alike[0];
  if (!copy) return undefined;
  const columns = Object.keys(row).map((column, index) => `${column} = $${index + 2}`);
  await transaction.query(
    `UPDATE messages SET ${columns.join(', ')}, imported = false, import_sender = NULL WHERE id = $1`,
    [copy.id, ...Object.values(row)],
  );
  return copy.id;
}
