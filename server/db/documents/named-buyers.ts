import { isAddressOf } from '../../../shared/contacts/chat-address.ts';
import type { DocumentParty, DocumentPayload } from '../../../shared/documents/document-payload.ts';
import { type Contact, isE164PhoneNumber } from '../../../shared/types.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import { parseJsonArray } from '../records.ts';
import type { DocumentDetails } from './document-rows.ts';

export const namedBuyers = { correctedBuyer, formerNames };

/** A correction goes on into every later document, so it is among the newest. */
const SEARCHED_DOCUMENTS = 10;

interface NamingRow {
  payload: string;
  details: string;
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
  person: Pick<Contact, 'id' | 'customerId' | 'alias' | 'displayName'>,
): Promise<{ buyer: DocumentParty; hasChatNumber: boolean } | undefined> {
  const { id, customerId, alias, displayName } = person;
  const { rows } = await handle.query<NamingRow>(
    `SELECT d.payload_json AS payload, d.private_json AS details, c.provider_conversation_id AS address
     FROM contacts p JOIN workbench_documents d ON d.contact_id = p.id
     LEFT JOIN conversations c ON c.id = d.conversation_id
     WHERE (p.id = $2 OR p.customer_id = $3) AND d.owner_user_id = $1 AND d.deleted_at IS NULL
       AND d.status <> 'void'
     ORDER BY d.created_at DESC, d.revision DESC LIMIT ${SEARCHED_DOCUMENTS}`,
    [owner, id, customerId],
  );
  const names = [alias.trim(), displayName.trim(), ...(await formerNames(handle, customerId))];
  for (const { payload, details, address } of rows) {
    const { buyer }: DocumentPayload = JSON.parse(payload);
    const { buyerFrom }: DocumentDetails = JSON.parse(details);
    // Earlier programs named the contact as the owner does, unless somebody typed another name.
    const isTyped = !names.includes(buyer.name.trim());
    const isCorrected = buyerFrom ? buyerFrom === 'correction' : isTyped && !isE164PhoneNumber(buyer.name);
    if (buyer.name.trim() && isCorrected) {
      return { buyer, hasChatNumber: isAddressOf(address ?? '', buyer.contact) };
    }
  }
  return undefined;
}

/** What the owner's contacts of this customer were called before, by alias or address book. */
async function formerNames(handle: DatabaseTransaction, customerId: string | null): Promise<string[]> {
  const { rows } = await handle.query<{ name: string; aliases: string }>(
    'SELECT name, aliases_json AS aliases FROM customers WHERE id = $1',
    [customerId],
  );
  return rows.flatMap(({ name, aliases }) => [name, ...parseJsonArray<string>(aliases)]);
}
