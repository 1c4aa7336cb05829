import type { DocumentLine, DocumentPayload } from '../../../shared/documents/document-payload.ts';
import { paymentTermSelection } from '../../../shared/documents/payment-terms.ts';
import { unitPriceOf } from '../../../shared/documents/price-format.ts';
import type {
  EditConfirmation,
  PricingReviewSummary,
  ReviewedPayment,
  ReviewedPrice,
} from '../../../shared/documents/pricing-review.ts';
import { isSoldAtFactory } from '../../../shared/documents/printed-destination.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import { quoteFreightStatement } from '../../../shared/pricing/freight-validity.ts';
import { portKey } from '../../../shared/pricing/lane-rates.ts';
import { marginAfterCommission } from '../../../shared/pricing/price-decision.ts';
import type { DocumentDetails, StoredDocument } from '../../db/documents/document-rows.ts';
import type { WorkbenchRepository } from '../../db/settings/workbench-repository.ts';
import type { QuoteLookups } from '../pricing/quote-lookups.ts';
import { documentFreightStatement } from './freight-statement.ts';
import { recalculateLine } from './line-recalculation.ts';
import { type StoredDecision, storedDecisions } from './pricing-decisions.ts';

export interface PricingReviewNeeds {
  workbench: Pick<WorkbenchRepository, 'getSettings'>;
  /** New ones for each request. */
  lookupsOf: (owner: string) => QuoteLookups;
  now: () => number;
}

type ReviewedLine = ReviewedPrice & { decision: StoredDecision };

export interface PricingReview extends PricingReviewSummary {
  rows: ReviewedLine[];
  /** The edited payload as it may be stored: rates, pictures and sale tiers are those of the source. */
  payload: DocumentPayload;
  /** What is kept beside the source. */
  details: DocumentDetails;
}

/**
 * Compares an edited document with the one that it comes from. Whatever needs a new quotation is refused; a price or a
 * term of delivery may change, and the owner sees what that does to the margin.
 */
export async function reviewPricing(
  needs: PricingReviewNeeds,
  owner: string,
  { document, details }: Pick<StoredDocument, 'document' | 'details'>,
  edited: DocumentPayload,
): Promise<PricingReview> {
  const before = document.payload;
  refuseNewRoute(before, edited);
  const payload = withStoredFacts(before, edited);
  const decisions = storedDecisions(details);
  const paymentReview = reviewPayment(before.payment, payload.payment, decisions);
  if (decisions.length === 0) {
    if (payload.lines.some(({ incoterm }, index) => incoterm !== before.lines[index]?.incoterm)) {
      throw recalculate('旧报价缺少费用核算快照，请回到报价工作台重算后再出单');
    }
    return { changed: false, belowFloor: false, rows: [], payload, details, paymentReview };
  }
  if (decisions.length !== payload.lines.length) throw recalculate('商品行已变化，请在报价工作台重新核算');

  const lookups = needs.lookupsOf(owner);
  const rows: ReviewedLine[] = [];
  for (const [index, line] of payload.lines.entries()) {
    const [stored, former] = [decisions[index] ?? {}, before.lines[index] ?? line];
    const decision = await decisionFor({ needs, owner, lookups, payload, line, former, stored });
    const { costPerUnit = null, floorPrice = null, suggestedPrice = null } = decision;
    rows.push({
      index,
      changed: line.incoterm !== former.incoterm || isOtherPrice(line, former),
      belowFloor: floorPrice !== null && line.unitPrice < floorPrice,
      costPerUnit,
      floorPrice,
      suggestedPrice,
      quotedPrice: line.unitPrice,
      decision,
    });
  }
  if (isSoldAtFactory(payload.lines) && !isSoldAtFactory(before.lines)) {
    // Where goods were to be brought is not where they stand, and a supplier's address is not ours to give away.
    if (!isMoved(before, edited)) payload.destination = '';
    payload.loadingPort = '';
  }
  if (payload.lines.some(({ incoterm }, index) => incoterm !== before.lines[index]?.incoterm)) {
    payload.freightStatement = documentFreightStatement(
      rows.map(({ index, decision }) => ({
        model: payload.lines[index]?.model ?? '',
        statement: statementOf(decision, payload),
      })),
    );
  }
  return {
    changed: rows.some(({ changed }) => changed),
    belowFloor: rows.some(({ belowFloor }) => belowFloor),
    rows,
    payload,
    details,
    paymentReview,
  };
}

/** Older documents hold decimals that they don't print: without these the price is the same, unless its amount moves. */
const isOtherPrice = (line: DocumentLine, former: DocumentLine) =>
  line.unitPrice !== unitPriceOf(former.unitPrice) || line.subtotal !== former.subtotal;

/** What the prices were worked out for can't be edited in a document. */
function refuseNewRoute(before: DocumentPayload, after: DocumentPayload): void {
  const pairs = after.lines.flatMap((line, index) => {
    const former = before.lines[index];
    return former ? [{ line, former }] : [];
  });
  if (pairs.some(({ line, former }) => line.unit !== former.unit)) {
    const message = '计量单位不可直接改名换算；请在产品维护中核对每箱件数、成本与单位后重新报价，原单据保留';
    throw new DomainError('QUOTE_UNIT_CHANGED', 422, message);
  }
  if (isMoved(before, after) && !isSoldAtFactory(after.lines)) {
    throw recalculate('目的地或装运港已变化，请回到报价工作台重新确认路线与费用；已编辑的条款会保留');
  }
  if (pairs.some(({ line, former }) => line.quantity !== former.quantity)) {
    throw recalculate('数量已变更，整票运费需重新分摊，请回到报价工作台重算后再出单');
  }
  const isSameGoods =
    before.lines.length === after.lines.length &&
    pairs.every(({ line, former }) => line.productId === former.productId);
  if (!isSameGoods) throw recalculate('商品行已变化，请在报价工作台重新核算');
  if (before.currency !== after.currency) throw recalculate('币种已变化，请在报价工作台重新核算');
}

function isMoved(before: DocumentPayload, after: DocumentPayload): boolean {
  return (['destination', 'loadingPort'] as const).some(
    (end) => portKey(before[end]) !== portKey(after[end]),
  );
}

function withStoredFacts(before: DocumentPayload, edited: DocumentPayload): DocumentPayload {
  const { exchangeRate: _, ...payload } = edited;
  return {
    ...payload,
    ...(before.exchangeRate && { exchangeRate: before.exchangeRate }),
    freightStatement: before.freightStatement,
    lines: payload.lines.map((line, index) => {
      const { quantityPrices, mainImage, incoterm } = before.lines[index] ?? line;
      // On another term larger quantities cost something else too.
      return { ...line, quantityPrices: line.incoterm === incoterm ? quantityPrices : [], mainImage };
    }),
  };
}

/** The same usual term in another language is no change. */
function reviewPayment(
  before: string,
  after: string,
  decisions: readonly StoredDecision[],
): ReviewedPayment | null {
  const [former, chosen] = [before, after].map((payment) => paymentTermSelection(payment.trim()));
  const isSame = before.trim() === after.trim() || (former === chosen && chosen !== 'custom');
  if (isSame) return null;
  return { before, after, capitalDays: decisions.map(({ calculation }) => calculation?.capitalDays ?? 0) };
}

async function decisionFor(given: {
  needs: PricingReviewNeeds;
  owner: string;
  lookups: QuoteLookups;
  payload: DocumentPayload;
  line: DocumentLine;
  former: DocumentLine;
  stored: StoredDecision;
}): Promise<StoredDecision> {
  const { needs, owner, lookups, payload, line, former, stored } = given;
  const { productId, quantity, incoterm, unitPrice } = line;
  if (productId !== stored.productId) throw recalculate('商品已变化，请在报价工作台重新核算');
  const now = new Date(needs.now());
  if (incoterm === former.incoterm) {
    const { calculation } = stored;
    return {
      ...stored,
      ...(calculation && { calculation: { ...calculation, qty: quantity, incoterm } }),
      quantity,
      ...marginAt(unitPrice, stored),
      quotedPrice: unitPrice,
      confirmedAt: now.toISOString(),
    };
  }
  const { productSnapshot } = stored;
  if (!productSnapshot) throw recalculate('旧报价缺少核算快照，请在报价工作台重新核算');
  const business = stored.businessSnapshot ?? (await needs.workbench.getSettings(owner)).business;
  return recalculateLine({
    lookups,
    stored: { ...stored, productSnapshot },
    business,
    line,
    payload,
    now,
    formerTerm: former.incoterm,
  });
}

/** What the day's list says of a price. A decision of long ago may not know the commission: then its margin stays. */
function marginAt(
  unitPrice: number,
  { costPerUnit, productSnapshot, inputCalculation }: StoredDecision,
): Pick<StoredDecision, 'marginPercent'> {
  if (costPerUnit === undefined || !productSnapshot) return {};
  const commissionRate = productSnapshot.commissionRate + (inputCalculation?.concession?.rebatePercent ?? 0);
  return { marginPercent: marginAfterCommission({ costPerUnit, commissionRate }, unitPrice) };
}

/** A decision of long ago may not know what its freight covers: then the document's own words stay. */
function statementOf(
  { freightSnapshot, costItems = [] }: StoredDecision,
  { language, freightStatement }: DocumentPayload,
): string {
  const coverage = freightSnapshot?.coverage;
  return coverage ? quoteFreightStatement(coverage, costItems, language) : freightStatement;
}

function recalculate(message: string): DomainError {
  return new DomainError('QUOTE_RECALCULATE', 422, message);
}

/** Refuses an edit until the user has confirmed what it does, and gives what to keep beside the new document. */
export function confirmReview(
  review: PricingReview,
  confirmation: EditConfirmation | undefined,
  now: Date,
): DocumentDetails {
  const { changed, belowFloor, rows, details, paymentReview } = review;
  const { priceConfirmed, belowFloorConfirmed = false, paymentCostConfirmed } = confirmation ?? {};
  const confirmed: DocumentDetails = { ...details };
  if (paymentReview) {
    const reason = confirmation?.paymentCostReason?.trim() ?? '';
    if (!paymentCostConfirmed || reason.length < 4) {
      const message = '付款条款已变化，请复核资金占用成本，或说明保留原资金天数及价格的原因';
      throw new DomainError('PAYMENT_COST_REVIEW_REQUIRED', 422, message);
    }
    const { paymentCostReviews: earlier } = details;
    confirmed.paymentCostReviews = [
      ...(Array.isArray(earlier) ? earlier : []),
      { ...paymentReview, reason, reviewedAt: now.toISOString() },
    ];
  }
  if (!changed) return confirmed;
  if (!priceConfirmed) throw new DomainError('PRICE_CONFIRM_REQUIRED', 422, '请先确认此价格');
  if (belowFloor && !belowFloorConfirmed) {
    throw new DomainError('BELOW_FLOOR_CONFIRM_REQUIRED', 422, '报价低于底线，请二次确认后保存');
  }
  confirmed.pricingDecisions = rows.map((row) => ({
    ...row.decision,
    belowFloorConfirmed: row.belowFloor && belowFloorConfirmed,
  }));
  return confirmed;
}
