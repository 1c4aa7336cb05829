import { isAddressOf } from '../../../shared/contacts/chat-address.ts';
import type { DocumentParty, DocumentPayload } from '../../../shared/documents/document-payload.ts';
import { isE164PhoneNumber } from '../../../shared/types.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import type { DocumentDetails } from './document-rows.ts';

export const namedBuyers = { correctedBuyer };

/** A correction goes on into every later document, so it is among the newest. */
const SEARCHED_DOCUMENTS = 10;

interface NamingRow {
  payload: string;
  details: string;
  alias: string;
  displayName: string;
  /** Of the chat that the document was for. */
  address: string | null;
}

/**
 * The buyer as a person last corrected it in a document of this customer, on any of the owner's accounts, and whether the
 * number there is only that of the chat.
 */
async function correctedBuyer(
  handle: DatabaseTransaction,
  owner: string,
  { id, customerId }: { id: string; customerId: string | null },
): Promise<{ buyer: DocumentParty; hasChatNumber: boolean } | undefined> {
  const { rows } = await handle.query<NamingRow>(
    `SELECT d.payload_json AS payload, d.private_json AS details, p.alias, p.display_name AS "displayName",
       c.provider_conversation_id AS address
     FROM contacts p JOIN workbench_documents d ON d.contact_id = p.id
     LEFT JOIN conversations c ON c.id = d.conversation_id
     WHERE (p.id = $2 OR p.customer_id = $3) AND d.owner_user_id = $1 AND d.deleted_at IS NULL
       AND d.status <> 'void'
     ORDER BY d.created_at DESC, d.revision DESC LIMIT ${SEARCHED_DOCUMENTS}`,
    [owner, id, customerId],
  );
  for (const { payload, details, alias, displayName, address } of rows) {
    const { buyer }: DocumentPayload = JSON.parse(payload);
    const { buyerFrom }: DocumentDetails = JSON.parse(details);
    // Earlier programs named the contact as the owner does, unless somebody typed another name.
    const isTyped = ![alias, displayName].some((name) => name.trim() === buyer.name.trim());
    const isCorrected = buyerFrom ? buyerFrom === 'correction' : isTyped && !isE164PhoneNumber(buyer.name);
    if (buyer.name.trim() && isCorrected) {
      return { buyer, hasChatNumber: isAddressOf(address ?? '', buyer.contact) };
    }
  }
  return undefined;
}
