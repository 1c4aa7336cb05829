import { sentencesOf } from '../../../shared/sentences.ts';
import { amountsIn, modelTokens } from './amounts.ts';
import { commercialAssertionText } from './clauses.ts';
import { type EvidenceProduct, termIn } from './evidence.ts';
import { ungroundedCommercialClaim } from './evidence-check.ts';

/**
 * Whether the reply says something commercial that no row of the source supports. A row speaks for its own product and
 * its own terms only.
 */
export function ungroundedTextClaim(reply: string, source: string, asked = ''): boolean {
  const rows = sentencesOf(source)
    .flatMap((sentence) => sentence.split(/[;；]/))
    .map(commercialAssertionText)
    .filter((row) => row.trim() && !namesSeveralProducts(row));
  const isGeneral = (row: string) => modelTokens(row).length === 0;
  return ungroundedCommercialClaim(reply, {
    products: rows.filter((row) => !isGeneral(row)).map(productOf),
    facts: rows.filter(isGeneral),
    quotes: [],
    today: '',
    asked,
  });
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

/** "USD 3.80 for 500 pcs, USD 3.55 for 1000 pcs": each price goes with its quantity. */
function productOf(row: string): EvidenceProduct {
  const [model = ''] = modelTokens(row);
  const amounts = amountsIn(row);
  const prices = amounts.filter(({ kind }) => kind === 'money');
  const quantities = amounts
    .filter(({ kind }) => kind === 'quantity')
    .map(({ start, end, digits, isLeast }) => (isLeast ? `${digits}+` : row.slice(start, end)));
  const tierPrices =
    prices.length === quantities.length
      ? prices.map(({ unit, digits }, index) => ({
          quantity: quantities[index] ?? '',
          unitPrice: `${unit} ${digits} ${termIn(row) ?? ''}`,
        }))
      : (quantities.length > 0 ? quantities : ['']).map((quantity) => ({ quantity, unitPrice: row }));
  return { model, leadTime: '', specifications: row, tierPrices };
}
