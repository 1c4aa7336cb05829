import { incoterms } from '../../../shared/pricing/incoterm-fees.ts';
import { modelOccurrence, withoutModels } from '../../../shared/text.ts';
import {
  type Amount,
  amountsIn,
  canonicalCurrency,
  type MoneyClaim,
  modelTokens,
  moneyClaims,
  type Range,
} from './amounts.ts';
import { type Topic, topicsOf } from './topics.ts';
import { englishWord } from './trade-words/patterns.ts';

/** What the caller vouches for. */
export interface CommercialEvidence {
  products: readonly EvidenceProduct[];
  quotes: readonly EvidenceQuote[];
  /** The day on which a quotation must still hold. */
  today: string;
  /** What the owner lets everybody know, a fact each. One that names a product is about that one. */
  facts?: readonly string[];
  /** What the customer wrote. A reply may repeat it where it promises nothing. */
  asked?: string;
}

export interface EvidenceProduct {
  model: string;
  name?: string;
  leadTime: string;
  /** Both as the owner wrote them: "500-999 pcs", "USD 2.50 FOB". */
  tierPrices: readonly { quantity: string; unitPrice: string }[];
  certifications?: string;
  specifications?: string;
  specs?: Readonly<Record<string, string>>;
  packaging?: string;
}

export interface EvidenceQuote {
  number: string;
  status: string;
  /** The last day, or empty. */
  validUntil: string;
  currency: string;
  lines: readonly { model: string; unitPrice: number; quantity: number; incoterm?: string | undefined }[];
}

/** What holds for one product. */
export interface Known {
  prices: readonly (MoneyClaim & { quantity: string; term: string | undefined })[];
  /** In which it is sold, as they were written. */
  quantities: readonly string[];
  facts: readonly Fact[];
}

interface Fact {
  text: string;
  topics: ReadonlySet<Topic>;
  amounts: readonly Amount[];
}

const tradeTerm = new RegExp(englishWord(incoterms.join('|')), 'iu');

/** The first trade term. */
export const termIn = (text: string) => tradeTerm.exec(text)?.[0].toUpperCase();

export function modelsIn({ products, quotes }: CommercialEvidence): string[] {
  const models = [...products, ...quotes.flatMap(({ lines }) => lines)].map(({ model }) => model);
  return [...new Set(models)].filter(Boolean);
}

/**
 * What the evidence says about the product that a sentence is about: the one that it names, or else the text around
 * it, the customer's last words, or the only one there is. Of several, only what holds for all; nothing if it names one
 * that the evidence doesn't know.
 */
export function evidenceAbout(sentence: string, text: string, evidence: CommercialEvidence): Known | null {
  const { products, quotes, today, facts = [], asked = '' } = evidence;
  const models = modelsIn(evidence);
  const namedIn = (said: string) => models.filter((model) => modelOccurrence(said, model));
  const places = [sentence, text, ...asked.split('\n').reverse()].map(namedIn);
  const [first, another] = places.find((named) => named.length > 0) ?? (models.length === 1 ? models : []);
  const written = JSON.stringify([products, facts]);
  const others = modelTokens(withoutModels(sentence, [...models, ...quotes.map(({ number }) => number)]));
  if (others.some((token) => !written.includes(token))) return null;

  const selected = another ? undefined : first;
  const ofProduct = <Item extends { model: string }>(items: readonly Item[]) =>
    items.filter(({ model }) => model === selected);
  const own = ofProduct(products);
  const tiers = own.flatMap(({ tierPrices }) => tierPrices);
  // A void or expired quotation vouches for nothing.
  const lines = quotes
    .filter(
      ({ status, validUntil }) => /^(?:draft|sent)$/.test(status) && (!validUntil || validUntil >= today),
    )
    .flatMap((quote) => ofProduct(quote.lines).map((line) => ({ ...line, currency: quote.currency })));
  // What holds for all is no product's own minimum.
  const general = facts
    .filter((fact) => namedIn(fact).every((model) => model === selected))
    .map((fact) => factOf(fact))
    .filter(
      (fact) =>
        !fact.topics.has('minimum') || namedIn(sentence).length === 0 || namedIn(fact.text).length > 0,
    );
  return {
    prices: [
      ...tiers.flatMap(({ quantity, unitPrice }) =>
        moneyClaims(unitPrice).map((price) => ({ ...price, quantity, term: termIn(unitPrice) })),
      ),
      ...lines.map(({ currency, unitPrice, quantity, incoterm }) => ({
        currency: canonicalCurrency(currency),
        amount: unitPrice,
        quantity: String(quantity),
        term: incoterm?.toUpperCase(),
      })),
    ],
    quantities: [...tiers, ...lines].map(({ quantity }) => String(quantity)),
    facts: [...general, ...own.flatMap(factsOf)],
  };
}

function factsOf(product: EvidenceProduct): Fact[] {
  const { name, leadTime, certifications, specifications, specs = {}, packaging } = product;
  const details = Object.entries(specs).map((spec) => spec.join(': '));
  return [
    factOf(leadTime, 'delivery'),
    factOf(certifications, 'certificate'),
    ...[name, specifications, packaging, ...details].map((text) => factOf(text)),
  ].filter(({ text }) => text.trim());
}

function factOf(text = '', topic?: Topic): Fact {
  const topics = topicsOf(text);
  const amounts = amountsIn(text).flatMap(withRest);
  if (topic) topics.add(topic);
  // "20 days after the deposit"
  if (topics.has('payment') && amounts.some(({ kind }) => kind === 'time')) topics.add('delivery');
  return { text, topics, amounts };
}

/** Whoever asks for a deposit of 30 % gets the other 70 % later. */
function withRest(amount: Amount): Amount[] {
  if (amount.kind !== 'percent') return [amount];
  const readings = amount.readings.map(([least, most]): Range => [100 - most, 100 - least]);
  return [amount, { ...amount, readings }];
}
