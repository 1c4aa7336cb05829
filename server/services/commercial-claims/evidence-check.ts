import { roundFixed } from '../../../shared/rounding.ts';
import { modelOccurrence, withoutModels } from '../../../shared/text.ts';
import {
  canonicalCurrency,
  durations,
  englishWord,
  hasUnboundPrice,
  incoterm,
  type MoneyClaim,
  modelTokens,
  moneyClaims,
  numbersIn,
  type QuantityRange,
  quantities,
} from './amounts.ts';
import { commercialAssertionText } from './clauses.ts';

/** What the caller vouches for. */
export interface CommercialEvidence {
  products: readonly EvidenceProduct[];
  quotes: readonly EvidenceQuote[];
  /** The day on which a quotation must still hold. */
  today: string;
}

export interface EvidenceProduct {
  model: string;
  leadTime: string;
  /** Both as the owner wrote them: "500-999 pcs", "USD 2.50 FOB". */
  tierPrices: readonly { quantity: string; unitPrice: string }[];
}

export interface EvidenceQuote {
  number: string;
  status: string;
  /** The last day, or empty. */
  validUntil: string;
  currency: string;
  lines: readonly { model: string; unitPrice: number; quantity: number; incoterm?: string | undefined }[];
}

/** Money that came in, orders and certificates are facts that no product data can confirm. */
const irreversible = new RegExp(
  [
    englishWord('payment\\s+(?:has\\s+been\\s+)?received'),
    englishWord('(?:order|deal)\\s+(?:(?:is|has\\s+been)\\s+)?confirmed'),
    // "It is CE certified" too.
    englishWord('(?:is|are)(?:\\s+[\\p{L}\\p{N}\\-]{1,20}){0,2}\\s+(?:certified|approved)'),
    englishWord('(?:has|we\\s+have)[\\p{L}\\p{N}_ \\-]{1,30}(?<![\\p{L}\\p{N}_])certification'),
    '已(?:收到付款|收款|确认订单|成交|通过.{0,12}认证)|(?:订单|交易).{0,4}已确认|款已到账',
    'pago recibido|pedido confirmado|paiement reçu|commande confirmée|Zahlung erhalten|заказ подтвержд|تم تأكيد الطلب',
  ].join('|'),
  'iu',
);

const discount =
  /\d\s*(?:[%％折]|per\s?cent)|[一二三四五六七八九]折|(?:discount|descuento|remise|Rabatt|скидк\p{L}*|خصم|折扣)\s*(?:[:：]\s*)?\d/iu;

/** A commercial number without its currency or unit. */
const bareNumber =
  /(?:(?<![\p{Script=Latin}\p{Nd}_])(?:price|MOQ|discount|delivery|lead time|EXW|FOB|CIF|DDP)|价格|报价|折扣|交期)\s*(?:(?:is|为|[:：])\s*)?\d/iu;

/** Whether the text says something commercial that the evidence doesn't support. What can't be bound to it counts. */
export function ungroundedCommercialClaim(text: string, evidence: CommercialEvidence): boolean {
  const said = commercialAssertionText(text);
  if (irreversible.test(said) || discount.test(said) || hasUnboundPrice(said)) return true;

  const claims = { money: moneyClaims(said), ranges: quantities(said), term: incoterm(said) };
  const times = durations(said);
  const hasAmounts = claims.money.length + claims.ranges.length + times.length > 0;
  if (!hasAmounts && !claims.term) return bareNumber.test(said);

  const scope = evidenceAbout(said, evidence);
  if (!scope) return true;
  const known = new Set(scope.products.flatMap(({ leadTime }) => durations(leadTime)).map(timeKey));
  if (times.some((time) => !known.has(timeKey(time)))) return true;
  if (claims.money.length > 0) return !pricesSupported(claims, scope);
  if (claims.ranges.length > 0) return !claims.ranges.every((range) => quantitySupported(range, scope));
  return !hasAmounts && bareNumber.test(said);
}

function timeKey({ amount, unit }: { amount: number; unit: string }): string {
  return `${amount} ${unit}`;
}

/**
 * What the evidence says about the one product that the text is about; without a name, about the only one it knows.
 * Nothing if the text names several, or one that the evidence doesn't know.
 */
function evidenceAbout(
  text: string,
  { products, quotes, today }: CommercialEvidence,
): CommercialEvidence | null {
  const lines = quotes.flatMap((quote) => quote.lines);
  const models = [...new Set([...products, ...lines].map(({ model }) => model).filter(Boolean))];
  const mentioned = models.filter((model) => modelOccurrence(text, model));
  const unknown = modelTokens(withoutModels(text, [...models, ...quotes.map((quote) => quote.number)]));
  if (unknown.length > 0 || mentioned.length > 1) return null;

  const selected = mentioned[0] ?? (models.length === 1 ? models[0] : undefined);
  return {
    today,
    products: products.filter(({ model }) => model === selected),
    quotes: validQuotes({ quotes, today }).map((quote) => ({
      ...quote,
      lines: quote.lines.filter(({ model }) => model === selected),
    })),
  };
}

/** A void or expired quotation vouches for nothing. */
export function validQuotes({
  quotes,
  today,
}: Pick<CommercialEvidence, 'quotes' | 'today'>): EvidenceQuote[] {
  return quotes
    .filter(({ status }) => status === 'draft' || status === 'sent')
    .filter(({ validUntil }) => !validUntil || validUntil >= today);
}

interface PriceFact extends MoneyClaim {
  quantity: string;
  term: string | undefined;
}

function pricesSupported(
  claims: { money: MoneyClaim[]; ranges: QuantityRange[]; term: string | undefined },
  evidence: CommercialEvidence,
): boolean {
  const fitting = priceFacts(evidence)
    .filter(({ term }) => !claims.term || term === claims.term)
    .filter(({ quantity }) => claims.ranges.every((range) => fits(range, quantity)));
  // A price may be told to the cent.
  const prices = new Set(
    fitting.flatMap(({ currency, amount }) => [
      `${currency} ${amount}`,
      `${currency} ${roundFixed(amount, 2)}`,
    ]),
  );
  return claims.money.every(({ currency, amount }) => prices.has(`${currency} ${amount}`));
}

function priceFacts({ products, quotes }: CommercialEvidence): PriceFact[] {
  const tiers = products.flatMap((product) => product.tierPrices);
  return [
    ...tiers.flatMap(({ quantity, unitPrice }) =>
      moneyClaims(unitPrice).map((price) => ({ ...price, quantity, term: incoterm(unitPrice) })),
    ),
    ...quotes.flatMap(({ currency, lines }) =>
      lines.map((line) => ({
        currency: canonicalCurrency(currency),
        amount: line.unitPrice,
        quantity: String(line.quantity),
        term: line.incoterm?.toUpperCase(),
      })),
    ),
  ];
}

function quantitySupported(range: QuantityRange, { products, quotes }: CommercialEvidence): boolean {
  return (
    products.some(({ tierPrices }) => tierPrices.some(({ quantity }) => fits(range, quantity))) ||
    quotes.some(({ lines }) => lines.some(({ quantity }) => range.every((end) => end === Number(quantity))))
  );
}

/** "500 pcs" lies in "500-999" and is "500"; "1000+" names one number alone, and is no range. */
function fits([least, most]: QuantityRange, quantityText: string): boolean {
  const [first, second = first] = numbersIn(quantityText);
  return first !== undefined && second !== undefined && least >= first && most <= second;
}
