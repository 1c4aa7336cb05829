import type { LedgerDocument } from '../../../shared/crm/client-panel.ts';
import type { ClientOpportunity } from '../../../shared/crm/client-panel-inputs.ts';
import { updateRow } from '../engine/conditional-writes.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import { requireOwner } from '../records.ts';

/** What is noted on one contact, and what was sent to it. */
export const clientPanelRows = { readClientNotes, saveClientNotes, readLedger, readChatTexts };

interface ClientNotes {
  customerId: string | null;
  stageOverride: string | null;
  blocker: string | null;
}

async function readClientNotes(
  handle: DatabaseTransaction,
  owner: string,
  contactId: string,
): Promise<ClientNotes | undefined> {
  requireOwner(owner);
  const { rows } = await handle.query<ClientNotes>(
    `SELECT p.customer_id AS "customerId", p.client_stage_override AS "stageOverride", p.client_blocker AS blocker
     FROM contacts p JOIN channel_accounts a ON a.id = p.account_id
     WHERE p.id = $1 AND a.owner_user_id = $2`,
    [contactId, owner],
  );
  return rows[0];
}

async function saveClientNotes(
  handle: DatabaseTransaction,
  owner: string,
  contactId: string,
  { stageOverride, blocker, ...others }: ClientOpportunity,
): Promise<void> {
  // A new field has no column of its name: it doesn't compile until it is given one above.
  others satisfies Record<string, never>;
  if (!(await readClientNotes(handle, owner, contactId))) return;
  await updateRow(handle, 'contacts', contactId, {
    client_stage_override: stageOverride,
    client_blocker: blocker,
  });
}

interface DocumentRow extends Omit<LedgerDocument, 'currency' | 'total' | 'payment' | 'lines'> {
  payload: string;
}

/** The contact's documents that were not deleted, the newest first, with what a customer may see of them. */
async function readLedger(
  handle: DatabaseTransaction,
  owner: string,
  contactId: string,
): Promise<LedgerDocument[]> {
  requireOwner(owner);
  const { rows } = await handle.query<DocumentRow>(
    `SELECT id, type, number, revision, root_id AS "rootId", created_at AS "createdAt", status,
       payload_json AS payload
     FROM workbench_documents WHERE owner_user_id = $1 AND contact_id = $2 AND deleted_at IS NULL
     ORDER BY created_at DESC, id`,
    [owner, contactId],
  );
  return rows.map(({ payload, ...document }) => {
    const { currency = null, total = null, payment = '', lines = [] } = JSON.parse(payload);
    return {
      ...document,
      revision: Number(document.revision),
      currency,
      total,
      payment,
      lines: lines.map(({ model, incoterm, unitPrice, quantity, unit }: LedgerDocument['lines'][number]) => ({
        model,
        incoterm,
        unitPrice,
        quantity,
        unit,
      })),
    };
  });
}

/** All that was said in a chat, imported messages too. */
async function readChatTexts(
  handle: DatabaseTransaction,
  owner: string,
  conversationId: string,
): Promise<{ body: string }[]> {
  requireOwner(owner);
  const { rows } = await handle.query<{ body: string }>(
    `SELECT m.body FROM messages m JOIN channel_accounts a ON a.id = m.account_id AND a.owner_user_id = $2
     WHERE m.conversation_id = $1 AND m.revoked_at IS NULL`,
    [conversationId, owner],
  );
  return rows;
}
