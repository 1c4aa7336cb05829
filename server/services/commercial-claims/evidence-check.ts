import { roundFixed } from '../../../shared/rounding.ts';
import { type Amount, amountsIn, type Range } from './amounts.ts';
import { type Claims, claimsIn, isSame } from './claims.ts';
import { type CommercialEvidence, evidenceAbout, type Known, modelsIn, termIn } from './evidence.ts';
import { needs, standardsIn, type Topic } from './topics.ts';

/** Whether the text says something commercial that the evidence doesn't support. What can't be bound to it counts. */
export function ungroundedCommercialClaim(text: string, evidence: CommercialEvidence): boolean {
  const names = [...modelsIn(evidence), ...evidence.quotes.map(({ number }) => number)];
  // The last quantity holds on: "For 1000 pcs? USD 3.55."
  let quantities: readonly Amount[] = [];
  // So does the sample: "Samples are possible; they cost USD 20."
  let isSample = false;
  return claimsIn(text, evidence.asked, names).some((clauses) => {
    const sentence = clauses.map((clause) => clause.text).join(' ');
    const named = clauses.flatMap(({ amounts }) => amounts.filter(({ kind }) => kind === 'quantity'));
    if (named.length > 0) quantities = named;
    isSample = clauses.some(({ topics }) => topics.has('sample')) || (isSample && named.length === 0);
    const claims = clauses.filter(({ claimed }) => claimed.topics.length + claimed.amounts.length > 0);
    const term = termIn(sentence);
    if (claims.length === 0 && !term) return false;

    const known = evidenceAbout(sentence, text, evidence);
    if (!known) return true;
    const prices = claims.flatMap((claim) =>
      claim.claimed.amounts.filter(
        (amount) => amount.kind === 'money' && !(isSample && isSampleFee(amount, known)),
      ),
    );
    return (
      !pricesHold(prices, { quantities, term }, known) ||
      !claims.every((claim) => isSupported(claim, known, isSample))
    );
  });
}

function pricesHold(
  prices: readonly Amount[],
  { quantities, term }: { quantities: readonly Amount[]; term: string | undefined },
  known: Known,
): boolean {
  return prices.every(({ unit, readings }, index) => {
    // "USD 3.80 for 500 pcs and USD 3.55 for 1000 pcs"
    const counts = quantities.length === prices.length ? quantities.slice(index, index + 1) : quantities;
    return known.prices
      .filter((price) => (!term || price.term === term) && (!unit || price.currency === unit))
      .filter(({ quantity }) => counts.every((count) => fits(count, quantity)))
      .some(({ amount }) => {
        // To the cent, or in total.
        const told = [
          amount,
          roundFixed(amount, 2),
          ...counts.map((count) => roundFixed(amount * countOf(count)[0], 2)),
        ];
        return readings.some((ends) => ends.every((end) => told.includes(end)));
      });
  });
}

/** "500 pcs" lies in "500-999" and in "300+", and is "500". */
function fits(amount: Amount, quantity: string): boolean {
  const [known] = amountsIn(quantity);
  if (!known) return false;
  const [[least, most], [first, last]] = [countOf(amount), countOf(known)];
  return least >= first && most <= last;
}

/** Pieces are whole: "1.000" are a thousand of them. */
function countOf({ readings }: Amount): Range {
  return readings.reduce((known, other) => (other[0] > known[0] ? other : known));
}

/** An amount that is told about one of these needs a fact about it: in "at least 200 pcs, shines 8 hours", the first. */
const bound: Partial<Record<Amount['kind'], readonly Topic[]>> = {
  quantity: ['minimum', 'free', 'refund'],
  number: ['minimum', 'delivery'],
  time: ['delivery', 'warranty', 'refund'],
  percent: ['refund'],
};

function isSupported(claim: Claims, known: Known, isSample: boolean): boolean {
  const isFact = (amount: Amount) => {
    const about = (bound[amount.kind] ?? []).filter((topic) => claim.topics.has(topic));
    return isTold(
      amount,
      known.facts.filter(({ topics }) => about.length === 0 || about.some((topic) => topics.has(topic))),
    );
  };
  const isSold = (amount: Amount) =>
    amount.kind === 'quantity' && known.quantities.some((quantity) => fits(amount, quantity));
  return (
    claim.claimed.topics.every((topic) => isPublished(topic, claim, known.facts, isSample)) &&
    claim.claimed.amounts.every((amount) => amount.kind === 'money' || isFact(amount) || isSold(amount))
  );
}

const isTold = (amount: Amount, facts: Known['facts']) =>
  facts.some(({ amounts }) => amounts.some((known) => known.unit === amount.unit && isSame(amount, known)));

/** A sample has a price of its own, the same for every product. */
const isSampleFee = (amount: Amount, { facts }: Known) =>
  isTold(
    amount,
    facts.filter(({ topics }) => topics.has('sample')),
  );

/** Whether the owner has published something on that topic. */
function isPublished(
  topic: Topic,
  { text, topics }: Claims,
  facts: Known['facts'],
  isSample: boolean,
): boolean {
  const published = facts.filter((fact) => fact.topics.has(topic));
  if (['person', 'event', 'deed'].includes(needs[topic])) return false;
  // That samples are free says nothing of repairs, nor of the freight.
  if (needs[topic] === 'gift') {
    return published.some(
      (fact) =>
        fact.topics.has('sample') === isSample && (fact.topics.has('delivery') || !topics.has('delivery')),
    );
  }
  const standards = published.flatMap((fact) => standardsIn(fact.text));
  const named = topic === 'certificate' ? standardsIn(text) : [];
  return published.length > 0 && named.every((standard) => standards.includes(standard));
}
