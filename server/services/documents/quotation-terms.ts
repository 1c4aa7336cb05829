import { dateAfter } from '../../../shared/calendar-day.ts';
import type { DocumentSettings } from '../../../shared/documents/document-defaults.ts';
import { type DocumentPayload, isSameParty } from '../../../shared/documents/document-payload.ts';
import { paymentForLanguage } from '../../../shared/documents/payment-terms.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import type { QuotationTerms } from '../../../shared/quotation/quotation-draft.ts';
import type { QuotationRequest } from '../../../shared/quotation/quotation-request.ts';
import type { WorkbenchSettings } from '../../../shared/settings/workbench-settings.ts';
import type { Conversation } from '../../../shared/types.ts';
import { generatedRebates, removeGeneratedRebates } from '../quotation/generated-rebates.ts';
import { type BuyerNeeds, customerBuyer, type NamedBuyer } from './customer-buyer.ts';
import type { QuotationNeeds } from './quotation-from-products.ts';

/** All that a quotation says but its lines: the owner's defaults, the customer, and what was entered for this one. */
export async function quotationWithoutLines(
  needs: Pick<QuotationNeeds, 'documents' | 'documentToday' | 'repository'>,
  owner: string,
  input: QuotationRequest,
  { identity }: Pick<WorkbenchSettings, 'identity'>,
  conversation: Conversation,
): Promise<{ payload: DocumentPayload } & Pick<NamedBuyer, 'buyerFrom'>> {
  const { documents, documentToday } = needs;
  const defaults = await documents.settings(owner);
  const { documentTerms: terms = {} } = input;
  checkBuyer(input);
  const { buyer, buyerFrom } = await buyerOf(needs, owner, terms, conversation);

  const { language = defaults.language, currency = defaults.currency } = input;
  const issueDate = documentToday();
  // What defaults and terms hold beyond a payload is dropped before it is stored.
  const payload: DocumentPayload = {
    ...defaults,
    language,
    currency,
    issueDate,
    validUntil: dateAfter(issueDate, defaults.validityDays),
    seller: sellerOf(defaults, identity),
    lines: [],
    total: 0,
    totalCartons: 0,
    totalCbm: 0,
    freightStatement: '',
    showQuantityPrices: input.showQuantityPrices,
    destination: input.destination ?? defaults.destination,
    countryOfOrigin: defaults.countryOfOrigin || 'China',
    payment: paymentForLanguage(defaults.payment, language),
    ...terms,
    buyer,
  };
  if (terms.rebateSourceDocumentId) {
    const { document, details } = await documents.raw(owner, terms.rebateSourceDocumentId);
    const rebates = generatedRebates(document, details);
    payload.shippingTerms = removeGeneratedRebates(payload.shippingTerms, rebates);
  }
  return { payload, buyerFrom };
}

/** Whoever was typed in place of what is known of the customer. */
async function buyerOf(
  needs: BuyerNeeds,
  owner: string,
  { buyer, buyerMode }: QuotationTerms,
  conversation: Conversation,
): Promise<NamedBuyer> {
  if (buyer && buyerMode === 'designated') return { buyer, buyerFrom: 'designation' };
  const known = await customerBuyer(needs, owner, conversation);
  if (!buyer?.name.trim() || isSameParty(buyer, known.buyer)) return known;
  return { buyer, buyerFrom: 'correction' };
}

export const sellerOf = (
  { seller }: Pick<DocumentSettings, 'seller'>,
  { company }: Pick<WorkbenchSettings['identity'], 'company'>,
) => ({ ...seller, name: seller.name || company });

/** The buyer of another customer's quotation must not stand in this one unnoticed. */
function checkBuyer({ conversationId, documentTerms = {} }: QuotationRequest): void {
  const { buyer, buyerMode, buyerSourceConversationId } = documentTerms;
  const isConfirmedHere = buyerSourceConversationId === conversationId;
  if (buyerMode === 'designated') {
    if (buyer?.name && isConfirmedHere) return;
    throw new DomainError('BUYER_REVIEW_REQUIRED', 422, '请为当前客户确认指定买方名称');
  }
  if (buyer && !isConfirmedHere) {
    const message = '客户已变更，请核对买方抬头；指定第三方买方需主动选择并确认';
    throw new DomainError('BUYER_REVIEW_REQUIRED', 422, message);
  }
}
