import type { DocumentPayload } from '../../../shared/documents/document-payload.ts';
import type { TradeDocument } from '../../../shared/documents/document-types.ts';
import { isSoldAtFactory } from '../../../shared/documents/printed-destination.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import { destinationPortOf, loadingPortOf } from '../../../shared/pricing/named-places.ts';
import type { DocumentExchangeRate } from '../../../shared/pricing/owner-quote.ts';
import { shipmentPacking } from '../../../shared/pricing/packing.ts';
import { quoteRouteIssue } from '../../../shared/pricing/quote-route.ts';
import type { QuotationLineRequest, QuotationRequest } from '../../../shared/quotation/quotation-request.ts';
import type { DocumentRepository } from '../../db/documents/document-repository.ts';
import type { WorkbenchRepository } from '../../db/settings/workbench-repository.ts';
import type { QuoteExchangeService } from '../pricing/quote-exchange-service.ts';
import type { QuoteLookups } from '../pricing/quote-lookups.ts';
import type { ProductImageStore } from '../products/product-image-store.ts';
import { rebateBlock } from '../quotation/generated-rebates.ts';
import type { BuyerNeeds } from './customer-buyer.ts';
import { documentFreightStatement } from './freight-statement.ts';
import { lineQuantityPrices } from './line-quantity-prices.ts';
import { inShipment, type PricingDecision } from './pricing-decisions.ts';
import { documentLine, priceLine } from './quotation-lines.ts';
import { quotationWithoutLines } from './quotation-terms.ts';
import { validPayload } from './valid-payload.ts';

export interface QuotationNeeds {
  repository: BuyerNeeds['repository'];
  workbench: WorkbenchRepository;
  documents: DocumentRepository;
  receipts: QuoteExchangeService;
  /** New ones for each request. */
  lookupsOf: (owner: string) => QuoteLookups;
  productImages: Pick<ProductImageStore, 'read'>;
  documentToday: () => string;
  now: () => number;
}

/**
 * Turns confirmed prices into a customer's quotation. Nothing that the page worked out is believed: each line is priced
 * again, at today's costs and the exchange rates that its receipt recorded. What the owner decided is kept beside the
 * document. Nothing is written before the last line has passed.
 */
export async function createQuotation(
  needs: QuotationNeeds,
  owner: string,
  input: QuotationRequest,
): Promise<TradeDocument> {
  const { repository, workbench, documents, receipts } = needs;
  const { requestId } = input;
  // Its prices may hold no longer by now, but it stands.
  const made = requestId && (await documents.get(owner, requestId).catch(unlessMissing));
  if (made) return made;
  const conversation = await repository.getConversation(owner, input.conversationId);
  if (!conversation) throw new DomainError('CONVERSATION_NOT_FOUND', 404, '请选择自己的客户会话');
  const settings = await workbench.getSettings(owner);
  const { payload, buyerFrom } = await quotationWithoutLines(needs, owner, input, settings, conversation);
  const { currency, language } = payload;

  const products = await Promise.all(
    input.lines.map(({ productId }) => workbench.getProduct(owner, productId)),
  );
  const ordered = input.lines.map(({ qty: quantity }, index) => ({ product: products[index], quantity }));
  const shipment = {
    ...shipmentPacking(ordered),
    quantity: ordered.reduce((sum, { quantity }) => sum + quantity, 0),
  };
  const lookups = needs.lookupsOf(owner);
  const { business } = settings;
  const decisions: PricingDecision[] = [];
  const statements: { model: string; statement: string }[] = [];
  const rebates: string[] = [];

  for (const [index, line] of input.lines.entries()) {
    const { productId, calculation, confirmation } = line;
    checkRoute(input, line, payload.destination);
    const product = products[index];
    if (!product) throw new DomainError('PRODUCT_NOT_FOUND', 404, '产品不存在');
    const { model, costCurrency: from } = product;
    const subject = { owner, productId, request: calculation, from };
    const receipt = receipts.restore(confirmation.exchangeToken, subject);
    const { rate } = await receipt.resolver.conversion(from, currency);
    shareExchangeRate(payload, receipt.exchangeRate);

    const { decision, customerPrice, statement } = await priceLine(line, {
      lookups,
      business,
      shipment,
      currency,
      language,
      product,
      rate,
      conversions: receipt.resolver,
      now: new Date(needs.now()),
    });
    decisions.push(decision);
    statements.push({ model, statement });
    const rebate = rebateBlock(product, calculation.concession);
    if (rebate) {
      rebates.push(rebate);
      addRebate(payload, rebate);
    }
    const request = inShipment(calculation, shipment);
    const quantityPrices = await lineQuantityPrices({ lookups, business, product, request, currency });
    payload.lines.push(
      await documentLine(needs.productImages, owner, product, line, customerPrice, quantityPrices),
    );
  }

  payload.freightStatement = documentFreightStatement(statements);
  const { destination, documentTerms } = input;
  const calculations = input.lines.map(({ calculation }) => calculation);
  const given = { loadingPort: documentTerms?.loadingPort, destination };
  payload.loadingPort = loadingPortOf(calculations, given, payload.loadingPort);
  // An address that was typed stays.
  if (!destination) {
    payload.destination = isSoldAtFactory(payload.lines)
      ? ''
      : (destinationPortOf(calculations) ?? payload.destination);
  }
  const { contactId, accountId, id: conversationId } = conversation;
  return documents.create(
    owner,
    'QUOTATION',
    validPayload('QUOTATION', payload),
    { id: requestId, contactId, accountId, conversationId },
    {
      exchangeRates: decisions.map(({ productId, productSnapshot, exchangeRate }) => ({
        productId,
        currency: productSnapshot.costCurrency,
        rate: exchangeRate,
      })),
      pricingDecisions: decisions,
      generatedRebateTerms: rebates,
      buyerFrom,
    },
  );
}

function unlessMissing(error: unknown): undefined {
  if (!(error instanceof DomainError && error.code === 'DOCUMENT_NOT_FOUND')) throw error;
}

/** The freight in a price has to be that of the way which the document names. */
function checkRoute(
  { destination, documentTerms }: QuotationRequest,
  { calculation }: QuotationLineRequest,
  usualDestination: string,
): void {
  const issue = quoteRouteIssue(calculation, destination || usualDestination, documentTerms?.loadingPort);
  if (issue) throw new DomainError('QUOTE_ROUTE_REVIEW_REQUIRED', 422, issue);
}

/** A document tells one rate. Of two records of the same one the earlier counts. */
function shareExchangeRate(payload: DocumentPayload, found: DocumentExchangeRate | undefined): void {
  const known = payload.exchangeRate;
  if (!found) return;
  const isSame = ({ from, to, rate, source }: DocumentExchangeRate) =>
    from === found.from && to === found.to && rate === found.rate && source === found.source;
  if (known && !isSame(known)) {
    const message = '本单包含不同币种或不同汇率的报价，请统一汇率后重新确认，或分单生成';
    throw new DomainError('QUOTE_EXCHANGE_MIXED', 409, message);
  }
  if (!known || found.capturedAt < known.capturedAt) payload.exchangeRate = found;
}

function addRebate(payload: DocumentPayload, block: string): void {
  payload.shippingTerms = [payload.shippingTerms, block].filter(Boolean).join('\n');
  if (payload.shippingTerms.length <= 4000) return;
  throw new DomainError('REBATE_TERMS_TOO_LONG', 422, '返点条款过长，请缩短后重新确认');
}
