import type { SchemaVersion } from '../schema-version.ts';
import { addColumns } from '../table-changes.ts';

/**
 * Tells what an analysis has withdrawn from what the user has dismissed. Of the former, a long chat has kept thousands: each
 * was dismissed at the very moment in which the next suggestions were made.
 */
export const withdrawnFollowups: SchemaVersion = {
  version: 49,
  name: 'withdrawn_followups',
  async apply(transaction) {
    await addColumns(transaction, 'conversation_followups', { withdrawn_at: 'TIMESTAMPTZ' });
    await transaction.query(
      `DELETE FROM conversation_followups WHERE status = 'dismissed' AND (conversation_id, updated_at) IN (
         SELECT conversation_id, created_at FROM (
           SELECT DISTINCT conversation_id, created_at FROM conversation_followups) analyses)`,
    );
  },
};
