import { randomUUID } from 'node:crypto';
import type { Database } from '../../server/db/engine/database.ts';
import type { NewMessage } from '../../server/db/messages/message-accounting.ts';
import { messages } from '../../server/db/messages/messages.ts';
import type { Conversation, Message } from '../../shared/types.ts';

/** A message that just came in. */
export function buildMessage(
  database: Database,
  conversation: Pick<Conversation, 'id' | 'accountId'>,
  given: Partial<NewMessage> = {},
): Promise<Message> {
  return messages.createMessage(database, {
    accountId: conversation.accountId,
    conversationId: conversation.id,
    providerMessageId: randomUUID(),
    direction: 'inbound',
    body: 'Hello',
    status: 'delivered',
    ...given,
  });
}
