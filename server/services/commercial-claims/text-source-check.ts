import { englishWord, modelTokens, moneyClaims, quantities } from './amounts.ts';
import { commercialAssertionText } from './clauses.ts';
import {
  type CommercialEvidence,
  type EvidenceProduct,
  ungroundedCommercialClaim,
} from './evidence-check.ts';

const minimumOrder = new RegExp(`${englishWord('MOQ|minimum order quantity')}|最小起订量|起订量`, 'iu');
const delivery = new RegExp(`lead\\s*time|${englishWord('delivery')}|交期`, 'iu');

const nothing: CommercialEvidence = { products: [], quotes: [], today: '' };

/** Stands for the product of a rule that holds for all; no reply can name it. */
const anyProduct = '\u0000';

/**
 * Whether the reply says something commercial that no row of the source supports. A row speaks for its own product and
 * its own terms only.
 */
export function ungroundedTextClaim(reply: string, source: string): boolean {
  const said = commercialAssertionText(reply);
  const claims = moneyClaims(said);
  if (claims.length === 0 && !ungroundedCommercialClaim(said, nothing)) return false;

  const replyModels = new Set(modelTokens(said));
  const rows = sourceRows(source).map((text) => ({ text, product: productOf(text, replyModels) }));
  const supports = (product: EvidenceProduct) =>
    !ungroundedCommercialClaim(said, { ...nothing, products: [product] });

  if (claims.length === 0) {
    const general = replyModels.size === 0 && minimumOrder.test(said);
    return !rows.some(({ text, product }) => {
      const model = product ?? (general && isGeneralMinimum(text) ? anyProduct : undefined);
      return model !== undefined && supports(termsOf(text, model));
    });
  }
  const wanted = new Set(claims.map(priceKey));
  const supported = new Set<string>();
  for (const { text, product } of rows) {
    const prices = moneyClaims(text).map(priceKey);
    if (!product || !prices.some((price) => wanted.has(price) && !supported.has(price))) continue;
    if (supports(pricesOf(text, product))) for (const price of prices) supported.add(price);
  }
  return [...wanted].some((price) => !supported.has(price));
}

function priceKey({ currency, amount }: { currency: string; amount: number }): string {
  return `${currency} ${amount}`;
}

/** What the source asserts, cut finely. A row that names several products could be about any of them: it is left out. */
function sourceRows(source: string): string[] {
  return source
    .split(/[\n;；。]|\.(?=\s|$)/)
    .map(commercialAssertionText)
    .filter((row) => row.trim() && !namesSeveralProducts(row));
}

function namesSeveralProducts(row: string): boolean {
  const tokens = [...new Set(modelTokens(row))].sort();
  // "A100-B" is a kind of "A100".
  const known = new Set(tokens);
  return tokens.filter((token) => !isVariant(token, known)).length > 1;
}

function isVariant(token: string, known: ReadonlySet<string>): boolean {
  for (let end = token.lastIndexOf('-'); end > 0; end = token.lastIndexOf('-', end - 1)) {
    if (known.has(token.slice(0, end))) return true;
  }
  return false;
}

function productOf(row: string, replyModels: ReadonlySet<string>): string | undefined {
  return modelTokens(row).find((token) => replyModels.has(token));
}

function isGeneralMinimum(row: string): boolean {
  return minimumOrder.test(row) && modelTokens(row).length === 0;
}

function termsOf(row: string, model: string): EvidenceProduct {
  return {
    model,
    leadTime: model !== anyProduct && delivery.test(row) ? row : '',
    tierPrices: quantities(row).map(([least, most]) => ({ quantity: `${least}–${most}`, unitPrice: '' })),
  };
}

function pricesOf(row: string, model: string): EvidenceProduct {
  const [range] = quantities(row);
  const quantity = range ? `${range[0]}–${range[1]}` : '';
  return { model, leadTime: '', tierPrices: [{ quantity, unitPrice: row }] };
}
