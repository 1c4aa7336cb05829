import { randomUUID } from 'node:crypto';
import { recordQuoteFact } from '../../server/db/crm/followup-facts.ts';
import type { Database } from '../../server/db/engine/database.ts';
import type { Conversation } from '../../shared/types.ts';
import { buildMessage } from './messages.ts';

interface Given {
  rootId?: string;
  revision?: number;
  type?: string;
  status?: string;
  payload?: object;
  details?: object;
  at?: string;
}

/** A quotation that went out with a message of its own. A status other than "sent" means that it did not. */
export async function buildSentQuotation(
  database: Database,
  owner: string,
  { id: conversationId, accountId, contactId }: Conversation,
  { rootId, revision = 1, type = 'QUOTATION', status = 'sent', payload = {}, details = {}, at }: Given = {},
): Promise<string> {
  const id = randomUUID();
  const { id: messageId } = await buildMessage(
    database,
    { id: conversationId, accountId },
    { direction: 'outbound', status: status === 'sent' ? 'sent' : 'failed', occurredAt: at, body: '' },
  );
  await database.query(
    `INSERT INTO workbench_documents (id, owner_user_id, type, number, revision, root_id, quote_id, contact_id,
       conversation_id, account_id, payload_json, private_json, status, message_id, created_at)
     VALUES ($1, $2, $3, $4, $5, $6, $1, $7, $8, $9, $10, $11, $12, $13, $14)`,
    [
      ...[
        id,
        owner,
        type,
        `Q-${id.slice(0, 8)}`,
        revision,
        rootId ?? id,
        contactId,
        conversationId,
        accountId,
      ],
      ...[
        JSON.stringify(payload),
        JSON.stringify(details),
        status,
        messageId,
        at ?? new Date().toISOString(),
      ],
    ],
  );
  await database.transaction((transaction) => recordQuoteFact(transaction, id, messageId));
  return id;
}
