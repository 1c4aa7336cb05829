import { randomUUID } from 'node:crypto';
import { stableId } from './crm/stable-id.ts';
import { insertIfAbsent } from './engine/conditional-writes.ts';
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

/** Notes what can happen to its target only once, however often a restart repeats it. */
export function auditOnce(
  handle: DatabaseTransaction,
  action: string,
  target: { type: string; id: string },
  details: Record<string, unknown>,
): Promise<void> {
  const row = {
    id: stableId(`${action}:${target.id}`),
    action,
    target_type: target.type,
    target_id: target.id,
    result: 'success',
    details_json: JSON.stringify(details),
    created_at: dbTime(now()),
  };
  return insertIfAbsent(handle, 'audit_logs', row, ['id']);
}
