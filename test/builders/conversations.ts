import { conversations } from '../../server/db/conversations/conversations.ts';
import type { Database } from '../../server/db/engine/database.ts';
import type { Contact, Conversation } from '../../shared/types.ts';
import { buildContact } from './contacts.ts';

/** The chat with a contact, who is a new one unless given. */
export async function buildConversation(database: Database, given?: Contact): Promise<Conversation> {
  const contact = given ?? (await buildContact(database));
  return conversations.upsertConversation(database, {
    accountId: contact.accountId,
    contactId: contact.id,
    providerConversationId: contact.providerContactId,
  });
}
