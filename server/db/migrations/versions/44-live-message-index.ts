import type { SchemaVersion } from '../schema-version.ts';

/** Databases that had passed version 37 before it made this index lack it. */
export const liveMessageIndex: SchemaVersion = {
  version: 44,
  name: 'live_message_index',
  async apply(transaction) {
    // MySQL has no index for a part of the rows, and finds them by the one for all.
    if (transaction.kind === 'mysql') return;
    await transaction.exec(
      'CREATE INDEX IF NOT EXISTS messages_live_idx ON messages (conversation_id, occurred_at) WHERE imported = false',
    );
  },
};
