import { ownWords } from '../../../shared/messages/own-words.ts';
import { selectMessages } from '../ai-drafts/draft-messages.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import { requireOwner } from '../records.ts';

/** By what it is known in which language a customer is answered. */
export const customerWords = { chosenLanguage, newestCustomerTexts };

const TEXTS_READ = 20;

/** What the user has chosen in the chat, if anything. */
async function chosenLanguage(
  handle: DatabaseTransaction,
  owner: string,
  conversationId: string,
): Promise<string | null> {
  const { rows } = await handle.query<{ language: string | null }>(
    'SELECT language FROM conversation_ai_state WHERE owner_user_id = $1 AND conversation_id = $2',
    [owner, conversationId],
  );
  return rows[0]?.language ?? null;
}

export interface CustomerText {
  text: string;
  /** As it was stored with the message: mostly a quick guess. */
  sourceLanguage: string | null;
}

/** What the customer wrote last in their own words, the newest first. */
async function newestCustomerTexts(
  handle: DatabaseTransaction,
  owner: string,
  conversationId: string,
): Promise<CustomerText[]> {
  requireOwner(owner);
  const messages = await selectMessages(
    handle,
    owner,
    conversationId,
    `AND m.direction = 'inbound' AND m.message_type IN ('text', 'image', 'video', 'file')
     ORDER BY m.occurred_at DESC, m.id DESC LIMIT ${TEXTS_READ}`,
  );
  return messages
    .map(({ message_type: messageType, body, source_language: sourceLanguage }) => ({
      text: ownWords({ messageType, body }),
      sourceLanguage,
    }))
    .filter(({ text }) => text !== '');
}
