import type { SchemaVersion } from '../schema-version.ts';
import { addColumns } from '../table-changes.ts';

/** Until when WhatsApp lets an account write to nobody who has not written to it. */
export const newChatLocks: SchemaVersion = {
  version: 57,
  name: 'new_chat_locks',
  apply: (transaction) =>
    addColumns(transaction, 'channel_accounts', { new_chats_locked_until: 'VARCHAR(40)' }),
};
