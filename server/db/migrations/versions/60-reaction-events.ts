import type { SchemaVersion } from '../schema-version.ts';

/** A 👍 was noted as if the customer had written, and waited for an answer. */
export const reactionEvents: SchemaVersion = {
  version: 60,
  name: 'reaction_events',
  async apply(transaction) {
    await transaction.query(
      `DELETE FROM followup_events WHERE source_key IN (
         SELECT CONCAT('inbound:', id) FROM messages WHERE message_type = 'system' AND body LIKE '[回应 %')`,
    );
  },
};
