import type { SchemaVersion } from '../schema-version.ts';

/** A 👍 was noted as if the customer had written, and waited for an answer. */
export const reactionEvents: SchemaVersion = {
  version: 60,
  name: 'reaction_events',
  async apply(transaction) {
    await transaction.query(
      // The key is "inbound:" and the message's id, by which MariaDB finds each message at once.
      `DELETE FROM followup_events WHERE kind = 'message_in' AND SUBSTR(source_key, 9) IN (
         SELECT id FROM messages WHERE message_type = 'system' AND body LIKE '[回应 %')`,
    );
  },
};
