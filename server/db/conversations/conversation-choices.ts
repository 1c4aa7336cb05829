import { chatParty } from '../../../shared/contacts/chat-address.ts';
import type { ConversationChoice } from '../../../shared/conversations/conversation-choice.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import { requireOwner } from '../records.ts';

export const conversationChoices = { listConversationChoices };

interface ChoiceRow extends Omit<ConversationChoice, 'contactName' | 'contactPhone'> {
  alias: string;
  displayName: string;
  phone: string | null;
}

/** All chats of the owner, those with the newest messages first, without what their messages say. */
async function listConversationChoices(
  handle: DatabaseTransaction,
  owner: string,
): Promise<ConversationChoice[]> {
  requireOwner(owner);
  const { rows } = await handle.query<ChoiceRow>(
    `SELECT c.id, c.account_id AS "accountId", c.contact_id AS "contactId", c.provider_conversation_id AS "providerConversationId",
       c.hidden_at AS "hiddenAt", c.archived_at AS "archivedAt", p.alias, p.display_name AS "displayName", p.phone
     FROM conversations c
     JOIN contacts p ON p.id = c.contact_id
     JOIN channel_accounts a ON a.id = c.account_id
     WHERE a.owner_user_id = $1
     ORDER BY c.last_message_at DESC NULLS LAST, c.created_at DESC`,
    [owner],
  );
  return rows.map(({ alias, displayName, phone, ...choice }) => {
    const contact = { alias, displayName, phone: phone ?? '', avatarUrl: null };
    const { contactName, contactPhone } = chatParty(contact, choice.providerConversationId);
    return { ...choice, contactName, contactPhone };
  });
}
