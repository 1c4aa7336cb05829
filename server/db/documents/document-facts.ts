import type { TodayDocument } from '../../../shared/coach/today-board.ts';
import type { DocumentPayload } from '../../../shared/documents/document-payload.ts';
import type { ListedDocument } from '../../../shared/documents/document-types.ts';

/*
 * What lists and rules ask of a document, in columns of its own: the document itself and what its prices rest on are a
 * hundred times as long. Whoever stores a document stores these with it. A change here needs a schema version that
 * brings the documents that are stored already in line.
 */

/** What a row of a list shows of the document beside its currency, total and days. */
export type DocumentRowPart = Omit<
  ListedDocument['payload'],
  'currency' | 'total' | 'issueDate' | 'validUntil'
>;

/** What the day's rules ask of its lines. */
export type DocumentOffer = Pick<TodayDocument, 'freightExcluded' | 'lines'>;

interface StoredDecision {
  productId?: string;
  marginPercent?: unknown;
  businessSnapshot?: { marginTiers?: { floor?: unknown } };
}

export function documentFacts(payload: DocumentPayload, details: Record<string, unknown>) {
  const { currency, total, issueDate, validUntil, buyer, lines, totalCartons, totalCbm } = payload;
  const rowPart: DocumentRowPart = {
    buyer: { name: buyer.name },
    lines: lines.map(({ incoterm }) => ({ incoterm })),
    totalCartons,
    totalCbm,
  };
  return {
    deleted_at: deletedAt(details),
    currency,
    total,
    issue_date: issueDate,
    valid_until: validUntil,
    row_json: JSON.stringify(rowPart),
    offer_json: JSON.stringify(offerOf(payload, details)),
  };
}

/** The only one of them that changes while a document is kept. */
export const deletedAt = ({ documentDeletedAt }: { documentDeletedAt?: unknown }) =>
  typeof documentDeletedAt === 'string' ? documentDeletedAt : null;

function offerOf(
  { freightStatement, lines }: DocumentPayload,
  details: Record<string, unknown>,
): DocumentOffer {
  const decisions = (details.pricingDecisions ?? []) as (StoredDecision | undefined)[];
  return {
    freightExcluded: /freight not included|不含运费/i.test(freightStatement),
    lines: lines.map(({ productId, model, name, unitPrice }, index) => {
      const decision = decisions[index];
      const own = decision?.productId === productId ? decision : undefined;
      return {
        productId,
        name: model || name,
        price: unitPrice,
        marginPercent: numberOrNull(own?.marginPercent),
        floorMarginPercent: numberOrNull(own?.businessSnapshot?.marginTiers?.floor),
      };
    }),
  };
}

const numberOrNull = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : null);
