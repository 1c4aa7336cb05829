import { createHash } from 'node:crypto';
import { dateAfter } from '../../../shared/calendar-day.ts';
import { isAddressOf } from '../../../shared/contacts/chat-address.ts';
import type { DocumentSettings } from '../../../shared/documents/document-defaults.ts';
import {
  type DocumentPayload,
  isSameParty,
  normalizeDocument,
} from '../../../shared/documents/document-payload.ts';
import {
  type ConvertedType,
  hasPrices,
  isConvertible,
  type TradeDocument,
} from '../../../shared/documents/document-types.ts';
import { documentMissingInfo } from '../../../shared/documents/missing-information.ts';
import { changedLine } from '../../../shared/documents/packing-figures.ts';
import type { EditConfirmation } from '../../../shared/documents/pricing-review.ts';
import { isSoldAtFactory } from '../../../shared/documents/printed-destination.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import { unitsPerCarton } from '../../../shared/pricing/packing.ts';
import type { DocumentRepository } from '../../db/documents/document-repository.ts';
import type { StoredDocument } from '../../db/documents/document-rows.ts';
import { assertQuotationCurrent } from '../../db/documents/document-sends.ts';
import { openContactChat, type ProvisionNeeds } from '../contacts/provision-contact.ts';
import { documentSource, withOpenBuyer } from './customer-buyer.ts';
import { confirmReview, type PricingReviewNeeds, reviewPricing } from './pricing-review.ts';
import { validPayload } from './valid-payload.ts';

// New documents out of stored ones, which stay as they are.

export interface DocumentConversionNeeds extends PricingReviewNeeds, ProvisionNeeds {
  documents: DocumentRepository;
  documentToday: () => string;
}

/** The owner's defaults fill these in where the source has nothing, and places where its terms ask for them. */
const filledFields = [
  'shipment',
  'marks',
  'bankName',
  'bankAccount',
  'swift',
  'settlementInstructions',
  'shippingTerms',
  'dispute',
] as const satisfies (keyof DocumentPayload & keyof DocumentSettings)[];

/** What the source says, as a document of another type would say it. */
export async function conversion(
  { documents, documentToday }: Pick<DocumentConversionNeeds, 'documents' | 'documentToday'>,
  owner: string,
  source: TradeDocument,
  type: ConvertedType,
): Promise<DocumentPayload> {
  if (source.status === 'void') throw new DomainError('DOCUMENT_VOID', 409, '已作废单据不能转换');
  const today = documentToday();
  assertQuotationCurrent(source, today);
  if (!isConvertible(source.type, type)) {
    const message = 'PI 需由报价生成，PL 需由报价或 PI 生成，合同需由 PI 生成';
    throw new DomainError('DOCUMENT_CONVERSION', 422, message);
  }
  const defaults = await documents.settings(owner);
  const payload = datedFrom(source.payload, today, defaults);
  for (const field of filledFields) payload[field] ||= defaults[field];
  const missing = documentMissingInfo({ ...payload, type }).map(({ key }) => key);
  for (const place of ['loadingPort', 'destination'] as const) {
    // Where goods usually go is not where they are made.
    if (missing.includes(place) && !isSoldAtFactory(payload.lines)) payload[place] = defaults[place];
  }
  if (!hasPrices(type)) {
    payload.lines = payload.lines.map((line) => changedLine(line, { cartonQty: unitsPerCarton(line) }));
  }
  return normalizeDocument(payload);
}

function datedFrom(
  payload: DocumentPayload,
  today: string,
  { validityDays }: DocumentSettings,
): DocumentPayload {
  return { ...payload, issueDate: today, validUntil: dateAfter(today, validityDays) };
}

export interface ConversionInput {
  type: ConvertedType;
  /** The converted payload as the user has edited it. */
  payload?: DocumentPayload;
  confirmation?: EditConfirmation;
  /** Names the request, so that a repeated one makes no second document. */
  requestId?: string;
}

/** The new document, or the one that an earlier, identical request has made. */
export async function convertDocument(
  needs: DocumentConversionNeeds,
  owner: string,
  id: string,
  { requestId, ...input }: ConversionInput,
): Promise<{ document: TradeDocument; isNew: boolean }> {
  const { documents } = needs;
  const source = await documentSource(needs, owner, id);
  const { type, payload, confirmation } = input;
  const conversionRequest = requestId && { key: requestId, hash: digestOf({ type, payload, confirmation }) };
  const earlier = conversionRequest && (await documents.findConversion(owner, id, type, conversionRequest));
  if (earlier) return { document: earlier, isNew: false };
  const converted = await conversion(needs, owner, source.document, type);
  const reviewed = await review(needs, owner, source, validPayload(type, payload ?? converted), confirmation);
  const context = { ...originOf(source), ...(conversionRequest && { conversionRequest }) };
  const document = await documents.create(owner, type, reviewed.payload, context, reviewed.details);
  return { document, isNew: true };
}

const digestOf = (value: object) => createHash('sha256').update(JSON.stringify(value)).digest('hex');

async function review(
  needs: DocumentConversionNeeds,
  owner: string,
  source: StoredDocument,
  edited: DocumentPayload,
  confirmation: EditConfirmation | undefined,
) {
  const reviewed = await reviewPricing(needs, owner, source, edited);
  const details = confirmReview(reviewed, confirmation, new Date(needs.now()));
  const { payload } = reviewed;
  const isCorrected = !isSameParty(payload.buyer, source.document.payload.buyer);
  // Whoever was named for this sale alone stays that.
  if (isCorrected && details.buyerFrom !== 'designation') details.buyerFrom = 'correction';
  return { payload, details };
}

const originOf = ({ document, accountId }: StoredDocument) => ({
  accountId,
  contactId: document.contactId,
  conversationId: document.conversationId,
  quoteId: document.quoteId,
  parentId: document.id,
});

/** The next revision, as the user has edited it. */
export async function reviseDocument(
  needs: DocumentConversionNeeds,
  owner: string,
  id: string,
  edited: { payload: DocumentPayload; confirmation?: EditConfirmation },
): Promise<TradeDocument> {
  const stored = await needs.documents.raw(owner, id);
  const source = await withOpenBuyer(needs, owner, stored);
  const { document } = source;
  const payload = validPayload(document.type, edited.payload);
  if (isSameParty(payload.buyer, stored.document.payload.buyer)) payload.buyer = document.payload.buyer;
  const reviewed = await review(needs, owner, source, payload, edited.confirmation);
  return needs.documents.revise(owner, document, reviewed.payload, reviewed.details);
}

/** The next revision, valid from today: the way on from an expired quotation. */
export async function renewDocument(
  needs: DocumentConversionNeeds,
  owner: string,
  id: string,
): Promise<TradeDocument> {
  const { document, details } = await documentSource(needs, owner, id);
  return needs.documents.revise(owner, document, await datedToday(needs, owner, document), details);
}

/** A document of its own, whatever became of its source. */
export async function copyDocument(
  needs: DocumentConversionNeeds,
  owner: string,
  id: string,
): Promise<TradeDocument> {
  const source = await documentSource(needs, owner, id);
  const { document, details } = source;
  const payload = await datedToday(needs, owner, document);
  return needs.documents.create(owner, document.type, payload, originOf(source), details);
}

async function datedToday(
  { documents, documentToday }: DocumentConversionNeeds,
  owner: string,
  { type, payload }: TradeDocument,
): Promise<DocumentPayload> {
  return validPayload(type, datedFrom(payload, documentToday(), await documents.settings(owner)));
}

/** The next revision, in the chat with the number that the customer has now. */
export async function readdressDocument(
  needs: DocumentConversionNeeds,
  owner: string,
  id: string,
): Promise<TradeDocument> {
  const { documents, repository } = needs;
  const { document, details } = await documentSource(needs, owner, id);
  const contact = await repository.getContact(owner, document.contactId);
  if (!contact) throw new DomainError('CONTACT_NOT_FOUND', 404, '联系人已删除或无权访问');
  const former = await repository.getConversation(owner, document.conversationId);
  const chat = await openContactChat(needs, contact);
  const { buyer } = document.payload;
  // Whoever else was named as the buyer stays, and so does what is no number.
  const isFormer = isAddressOf(former?.providerConversationId ?? '', buyer.contact);
  const present = isFormer ? { ...buyer, contact: chat.contactPhone } : buyer;
  const { id: conversationId, contactId } = chat;
  const payload = { ...document.payload, buyer: present };
  return documents.revise(owner, document, payload, details, { contactId, conversationId });
}
