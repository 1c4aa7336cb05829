import { randomUUID } from 'node:crypto';
import { recordQuoteFact } from '../../server/db/crm/followup-facts.ts';
import { documentFacts } from '../../server/db/documents/document-facts.ts';
import { insertIfAbsent } from '../../server/db/engine/conditional-writes.ts';
import type { Database } from '../../server/db/engine/database.ts';
import type { DocumentPayload } from '../../shared/documents/document-payload.ts';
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
  const offered = { buyer: { name: '' }, lines: [], freightStatement: '', ...payload };
  await insertIfAbsent(database, 'workbench_documents', {
    id,
    owner_user_id: owner,
    type,
    number: `Q-${id.slice(0, 8)}`,
    revision,
    root_id: rootId ?? id,
    quote_id: id,
    contact_id: contactId,
    conversation_id: conversationId,
    account_id: accountId,
    payload_json: JSON.stringify(payload),
    private_json: JSON.stringify(details),
    status,
    message_id: messageId,
    created_at: at ?? new Date().toISOString(),
    ...documentFacts(offered as unknown as DocumentPayload, { ...details }),
  });
  await database.transaction((transaction) => recordQuoteFact(transaction, id, messageId));
  return id;
}
