import { isPrivateName } from '../../../shared/contacts/contact-list.ts';
import type { DocumentParty } from '../../../shared/documents/document-payload.ts';
import type { QuotationDraft } from '../../../shared/quotation/quotation-draft.ts';
import { cutText } from '../../../shared/text.ts';
import { type Contact, type Conversation, isE164PhoneNumber } from '../../../shared/types.ts';
import type { DocumentRepository } from '../../db/documents/document-repository.ts';
import type { DocumentDetails, StoredDocument } from '../../db/documents/document-rows.ts';
import type { Repository } from '../../db/repository.ts';

export interface BuyerNeeds {
  documents: Pick<DocumentRepository, 'correctedBuyer' | 'formerNames'>;
  repository: Pick<Repository, 'getContact' | 'getConversation'>;
}

export type NamedBuyer = { buyer: DocumentParty } & Required<Pick<DocumentDetails, 'buyerFrom'>>;

/**
 * Whom documents for this chat name as the buyer. Alias and address book are never asked: what stands there may be meant for the
 * owner alone. Who has no other name is missing in the document, and asked for.
 */
export async function customerBuyer(
  { documents, repository }: BuyerNeeds,
  owner: string,
  { contactId, contactPhone }: Pick<Conversation, 'contactId' | 'contactPhone'>,
): Promise<NamedBuyer> {
  const person = await repository.getContact(owner, contactId);
  const corrected = person && (await documents.correctedBuyer(owner, person));
  if (corrected) {
    const { buyer, hasChatNumber } = corrected;
    return { buyer: hasChatNumber ? { ...buyer, contact: contactPhone } : buyer, buyerFrom: 'correction' };
  }
  const name = cutText(person?.company || person?.typedName || person?.profileName || '', 200);
  return { buyer: { name, address: '', contact: contactPhone }, buyerFrom: 'customer' };
}

/**
 * A stored document as others begin with it. Earlier programs took whatever the owner called the customer for the buyer: that
 * goes no further. Who was missing may have given a name since.
 */
export async function withOpenBuyer(
  needs: BuyerNeeds,
  owner: string,
  stored: StoredDocument,
): Promise<StoredDocument> {
  const { document, details } = stored;
  const { contactId, conversationId, payload } = document;
  const { name } = payload.buyer;
  const isMissing = name.trim() === '' && details.buyerFrom !== 'correction';
  if (!isMissing && details.buyerFrom) return stored;
  const person = await needs.repository.getContact(owner, contactId);
  if (!person || !(isMissing || (await isOwnersName(needs, person, name)))) return stored;
  const chat = await needs.repository.getConversation(owner, conversationId);
  const contactPhone = chat?.contactPhone ?? person.phone;
  const { buyer, buyerFrom } = await customerBuyer(needs, owner, { contactId, contactPhone });
  return {
    ...stored,
    details: { ...details, buyerFrom },
    document: { ...document, payload: { ...payload, buyer } },
  };
}

/** Who never gave a name went by the number. */
async function isOwnersName(
  { documents }: Pick<BuyerNeeds, 'documents'>,
  person: Contact,
  name: string,
): Promise<boolean> {
  return (
    isE164PhoneNumber(name) || isPrivateName(person, name, await documents.formerNames(person.customerId))
  );
}

/** The terms of a draft. Those of earlier programs hold the same names; what was typed since says that it is about this customer. */
export async function withoutOwnersName(
  needs: BuyerNeeds,
  owner: string,
  { conversationId, documentTerms }: Pick<QuotationDraft, 'conversationId' | 'documentTerms'>,
): Promise<QuotationDraft['documentTerms']> {
  const { buyer, ...others } = documentTerms ?? {};
  if (!conversationId || !buyer || others.buyerMode) return documentTerms;
  const chat = await needs.repository.getConversation(owner, conversationId);
  const person = chat && (await needs.repository.getContact(owner, chat.contactId));
  return person && (await isOwnersName(needs, person, buyer.name)) ? others : documentTerms;
}

/** What another document is made of. */
export async function documentSource(
  needs: BuyerNeeds & { documents: Pick<DocumentRepository, 'raw'> },
  owner: string,
  id: string,
): Promise<StoredDocument> {
  return withOpenBuyer(needs, owner, await needs.documents.raw(owner, id));
}
