import { randomUUID } from 'node:crypto';
import { recordQuoteFact } from '../crm/followup-facts.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import { retryTransaction } from '../engine/retry-transaction.ts';
import { confirmedSendCondition, refusedSendCondition } from '../messages/message-filters.ts';
import { requireOwner } from '../records.ts';
import { lockDocument, notArrived, updateDocument } from './document-rows.ts';
import { isLive } from './live-sends.ts';

export const documentRecovery = { recoverSending, ownersWithOpenSends };

const openStates = ['sending', 'uncertain', 'failed'];
const isOpen = `d.status IN ('${openStates.join("', '")}')`;

/** The message that carries a document has its id. */
const messageOfDocument = `messages m ON m.account_id = d.account_id AND m.conversation_id = d.conversation_id
  AND m.client_message_id = d.id AND m.direction = 'outbound' AND m.imported = false`;

/**
 * Settles what an earlier send has left open, by the stored message alone. One that the channel has refused proves that
 * the customer has nothing; that none is there proves nothing.
 */
export async function recoverSending(database: Database, owner: string, id?: string): Promise<void> {
  requireOwner(owner);
  const { rows } = await database.query<{ id: string }>(
    `SELECT d.id FROM workbench_documents d LEFT JOIN ${messageOfDocument}
     WHERE d.owner_user_id = $1 AND ${isOpen} ${id ? 'AND d.id = $2' : ''}
       AND (d.status = 'sending' OR ${confirmedSendCondition('m')} OR m.id <> COALESCE(d.message_id, '')
         OR (d.status = 'uncertain' AND ${refusedSendCondition('m')}))`,
    id ? [owner, id] : [owner],
  );
  for (const document of rows) {
    if (isLive(database, document.id)) continue;
    try {
      await retryTransaction(database, (transaction) => settle(database, transaction, owner, document.id));
    } catch (error) {
      // The next reader tries again. Until then the documents can be read.
      console.warn(`The send of document ${document.id} could not be settled: ${(error as Error).name}`);
    }
  }
}

async function settle(
  database: Database,
  transaction: DatabaseTransaction,
  owner: string,
  id: string,
): Promise<void> {
  const stored = await lockDocument(transaction, owner, id);
  if (!stored || !openStates.includes(stored.document.status) || isLive(database, id)) return;
  const { status, createdAt, messageId } = stored.document;
  const { rows } = await transaction.query<{ id: string; confirmed: unknown; refused: unknown }>(
    `SELECT m.id, CASE WHEN ${confirmedSendCondition('m')} THEN 1 ELSE 0 END AS confirmed,
       CASE WHEN ${refusedSendCondition('m')} THEN 1 ELSE 0 END AS refused
     FROM workbench_documents d JOIN ${messageOfDocument} WHERE d.id = $1`,
    [id],
  );
  const [message] = rows;
  if (message && Number(message.confirmed) === 1) {
    await updateDocument(transaction, stored, { status: 'sent', messageId: message.id });
    await recordQuoteFact(transaction, id, message.id);
    return;
  }
  const changes = { messageId: message?.id ?? messageId };
  const isRefused = Number(message?.refused) === 1;
  if (status === 'failed' || (status === 'uncertain' && !isRefused)) {
    return updateDocument(transaction, stored, changes);
  }
  const documentSendAttempt = {
    id: randomUUID(),
    startedAt: createdAt,
    ...stored.details.documentSendAttempt,
    clientMessageId: id,
  };
  const details = { ...stored.details, documentSendAttempt };
  const outcome = isRefused ? notArrived(details) : { status: 'uncertain' as const, details };
  await updateDocument(transaction, stored, { ...changes, ...outcome });
}

/** For the start, when no send of an earlier process goes on. */
async function ownersWithOpenSends(database: Database): Promise<string[]> {
  const { rows } = await database.query<{ owner: string }>(
    `SELECT DISTINCT d.owner_user_id AS owner FROM workbench_documents d WHERE ${isOpen}`,
  );
  return rows.map(({ owner }) => owner);
}
