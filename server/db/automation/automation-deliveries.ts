// Only stored so far: no feature calls this file yet.

import { randomUUID } from 'node:crypto';
import { insertIfAbsent } from '../engine/conditional-writes.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { retryTransaction } from '../engine/retry-transaction.ts';
import { dbTime, now } from '../records.ts';

/** Sees to it that each notice about a follow-up is delivered once a day at most. */
export const automationDeliveries = {
  claimAutomationDelivery,
  completeAutomationDelivery,
  failAutomationDelivery,
  listAutomationDeliveries,
};

/**
 * A claim makes a delivery 'pending', and the two methods after it settle it as 'success' or
 * 'failed'. Only 'failed' can be claimed again.
 */
type DeliveryStatus = 'pending' | 'success' | 'failed';

interface AutomationDelivery {
  id: string;
  followupId: string;
  runDate: string;
  deliveryType: string;
  status: DeliveryStatus;
  /**
   * Counts claims, not results: 1 when the row is created, and one more whenever a failed delivery
   * is taken over.
   */
  attempts: number;
  /** What the receiving side calls it. */
  externalId: string | null;
  lastError: string | null;
  nextRetryAt: string | null;
  updatedAt: string;
}

/**
 * Fixes the meaning of $1 to $4. A query that uses it must pass these four values first, in this
 * order, and number its own from $5.
 */
const sameDelivery = 'owner_user_id = $1 AND followup_id = $2 AND run_date = $3 AND delivery_type = $4';

/** Whether the caller may deliver now: nobody did or is about to, or the last attempt failed. */
function claimAutomationDelivery(
  database: Database,
  owner: string,
  followupId: string,
  runDate: string,
  deliveryType: string,
): Promise<boolean> {
  // Insert, locked read and takeover share one transaction, so the row lock holds until the
  // decision is stored.
  return retryTransaction(database, async (transaction) => {
    // Doubles as proof of who created the row: finding this id in the table afterwards means that
    // the insert below took effect.
    const id = randomUUID();
    const time = dbTime(now());
    const row = {
      id,
      owner_user_id: owner,
      followup_id: followupId,
      run_date: runDate,
      delivery_type: deliveryType,
      status: 'pending',
      attempts: 1,
      created_at: time,
      updated_at: time,
    };
    const key = ['owner_user_id', 'followup_id', 'run_date', 'delivery_type'] as const;
    await insertIfAbsent(transaction, 'automation_deliveries', row, key);
    // Of two callers that meet on a failed row, the second waits here until the first has
    // committed. It then reads 'pending' and is refused, where an unlocked read could let both
    // deliver.
    const { rows } = await transaction.query<{ id: string; status: DeliveryStatus }>(
      `SELECT id, status FROM automation_deliveries WHERE ${sameDelivery} FOR UPDATE`,
      [owner, followupId, runDate, deliveryType],
    );
    const [stored] = rows;
    if (stored?.id === id) return true;
    // Refuses both 'success' and 'pending'. A caller that was granted a claim must therefore
    // settle it, or the delivery stays closed for that run date.
    if (stored?.status !== 'failed') return false;
    // Takes over the failed row: after one failure `attempts` goes from 1 to 2, and the old error
    // is wiped so that it is not read as belonging to this attempt.
    await transaction.query(
      `UPDATE automation_deliveries SET status = 'pending', attempts = attempts + 1, last_error = NULL,
         next_retry_at = NULL, updated_at = $2
       WHERE id = $1`,
      [stored.id, time],
    );
    return true;
  });
}

async function completeAutomationDelivery(
  handle: DatabaseTransaction,
  owner: string,
  followupId: string,
  runDate: string,
  deliveryType: string,
  externalId?: string | null,
): Promise<void> {
  await handle.query(
    `UPDATE automation_deliveries SET status = 'success', external_id = $5, last_error = NULL,
       next_retry_at = NULL, updated_at = $6
     WHERE ${sameDelivery}`,
    [owner, followupId, runDate, deliveryType, externalId, dbTime(now())],
  );
}

/** Leaves the delivery free for the next claim. */
async function failAutomationDelivery(
  handle: DatabaseTransaction,
  owner: string,
  followupId: string,
  runDate: string,
  deliveryType: string,
  error: string,
): Promise<void> {
  // The retry time equals the time of the failure, so no waiting period is recorded. The claim
  // goes by the status alone. Errors longer than 2000 characters are cut.
  await handle.query(
    `UPDATE automation_deliveries SET status = 'failed', last_error = $5, next_retry_at = $6, updated_at = $6
     WHERE ${sameDelivery}`,
    [owner, followupId, runDate, deliveryType, error.slice(0, 2000), dbTime(now())],
  );
}

/** The last changed first, at most 100. */
async function listAutomationDeliveries(
  handle: DatabaseTransaction,
  owner: string,
  limit = 30,
): Promise<AutomationDelivery[]> {
  // A limit of 0 becomes 1, and 500 becomes 100. Rows without a change time come last, by
  // creation, and report their creation time as `updatedAt`.
  const { rows } = await handle.query<AutomationDelivery>(
    `SELECT id, followup_id AS "followupId", run_date AS "runDate", delivery_type AS "deliveryType", status,
       attempts, external_id AS "externalId", last_error AS "lastError", next_retry_at AS "nextRetryAt",
       COALESCE(updated_at, created_at) AS "updatedAt"
     FROM automation_deliveries WHERE owner_user_id = $1
     ORDER BY updated_at DESC NULLS LAST, created_at DESC LIMIT $2`,
    [owner, Math.min(Math.max(limit, 1), 100)],
  );
  return rows;
}
