import { randomUUID } from 'node:crypto';
import type { Database } from './engine/database.ts';
import { dbTime, now } from './records.ts';

/** Notes who changed what. Called after the change is committed, never inside its transaction. */
export async function audit(
  database: Database,
  action: string,
  targetType: string,
  targetId: string,
  result: string,
  details: Record<string, unknown> = {},
): Promise<void> {
  await database.query(
    `INSERT INTO audit_logs (id, action, target_type, target_id, result, details_json, created_at)
     VALUES ($1, $2, $3, $4, $5, $6, $7)`,
    [randomUUID(), action, targetType, targetId, result, JSON.stringify(details), dbTime(now())],
  );
}
