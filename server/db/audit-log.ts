import { randomUUID } from 'node:crypto';
import type { DatabaseTransaction } from './engine/database.ts';
import { dbTime, now } from './records.ts';

/** Notes who changed what, after the commit; a change that must not go unrecorded hands in its own transaction. */
export async function audit(
  handle: DatabaseTransaction,
  action: string,
  targetType: string,
  targetId: string,
  result: string,
  details: Record<string, unknown> = {},
): Promise<void> {
  await handle.query(
    `INSERT INTO audit_logs (id, action, target_type, target_id, result, details_json, created_at)
     VALUES ($1, $2, $3, $4, $5, $6, $7)`,
    [randomUUID(), action, targetType, targetId, result, JSON.stringify(details), dbTime(now())],
  );
}
