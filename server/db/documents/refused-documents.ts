import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { retryTransaction } from '../engine/retry-transaction.ts';
import { refusedSendCondition } from '../messages/message-filters.ts';
import { lockDocument, notArrived, updateDocument } from './document-rows.ts';

// A channel can take a document and refuse it later, when it already counts as sent.

export const refusedDocuments = { recoverRefused };

/** The message that carries a document has its id. */
const refused = `FROM messages m JOIN workbench_documents d ON d.id = m.client_message_id
    AND d.account_id = m.account_id AND d.conversation_id = m.conversation_id
  WHERE ${refusedSendCondition('m')}`;

/** Lets the document that the message carried be sent again, if the message has been refused. */
export async function settleRefused(transaction: DatabaseTransaction, messageId: string): Promise<void> {
  const { rows } = await transaction.query<{ id: string; owner: string }>(
    `SELECT d.id, d.owner_user_id AS owner ${refused} AND m.id = $1`,
    [messageId],
  );
  for (const { id, owner } of rows) {
    const stored = await lockDocument(transaction, owner, id);
    // Any other status is settled by whoever sends it, or by its next reader.
    if (stored?.document.status !== 'sent') continue;
    await updateDocument(transaction, stored, notArrived(stored.details));
  }
}

/** For the start: a crash can come between the refusal and its document. */
async function recoverRefused(database: Database): Promise<void> {
  const { rows } = await database.query<{ id: string }>(`SELECT m.id ${refused} AND d.status = 'sent'`);
  for (const { id } of rows) {
    await retryTransaction(database, (transaction) => settleRefused(transaction, id));
  }
}
