import { roundFixed } from '../../../shared/rounding.ts';
import { type Amount, amountsIn, type Range } from './amounts.ts';
import { type Claims, claimsIn, isSame } from './claims.ts';
import { type CommercialEvidence, evidenceAbout, type Known, modelsIn, termIn } from './evidence.ts';
import { marksIn, needs, type Topic } from './topics.ts';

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
    // "It is USD 4, and I will ask what DDP adds"
    const said = clauses.filter((clause) => !clause.leavesOpen || claims.includes(clause));
    const term = termIn(said.map(({ text }) => text).join(' '));
    if (claims.length === 0 && !term) return false;

    // "18 days after your deposit", "free, you pay the courier": what the customer does for it is no promise of its own.
    const isDeed = ({ claimed: { topics, amounts } }: Claims) =>
      amounts.length === 0 && topics.every((topic) => needs[topic] === 'deed');
    if (claims.length > 0 && claims.every(isDeed)) return true;

    const spoken = new Set(clauses.flatMap(({ topics }) => [...topics]));
    if (isSample) spoken.add('sample');
    const known = evidenceAbout(sentence, text, evidence);
    if (!known) return true;
    const prices = claims.flatMap((claim) =>
      claim.claimed.amounts.filter(
        (amount) => amount.kind === 'money' && !(isSample && isSampleFee(amount, known)),
      ),
    );
    return (
      !pricesHold(prices, { quantities, term }, known) ||
      !claims.every((claim) => isSupported(claim, spoken, known))
    );
  });
}

function pricesHold(
  prices: readonly Amount[],
  { quantities, term }: { quantities: readonly Amount[]; term: string | undefined },
  known: Known,
): boolean {
  const told = prices.flatMap((price) => endsOf(price).reverse());
  const named = told.length > prices.length ? quantities.flatMap(endsOf) : quantities;
  const cheapest = Math.min(...told.map(leastOf));
  return told.every((price, index) => {
    // "USD 3.80 for 500 pcs and USD 3.55 for 1000 pcs"
    const isPaired = named.length === told.length;
    // "From 1000 pcs it falls from USD 3.80 to USD 3.55": the first one is another quantity's.
    const isOther = named.length < told.length && leastOf(price) > cheapest;
    const counts = isPaired ? named.slice(index, index + 1) : isOther ? [] : named;
    return known.prices
      .filter(({ currency }) => !price.unit || currency === price.unit)
      .filter((fact) => (!term || fact.term === term) && counts.every((count) => fits(count, fact.quantity)))
      .some(({ amount }) => {
        // To the cent, or in total.
        const totals = named.map((count) => roundFixed(amount * countOf(count)[0], 2));
        const known = [amount, roundFixed(amount, 2), ...totals];
        return price.readings.some(([value]) => known.includes(value));
      });
  });
}

/** "USD 4-5" are two prices. */
function endsOf(amount: Amount): Amount[] {
  if (amount.readings.every(([least, most]) => least === most)) return [amount];
  const end = (pick: (range: Range) => number) => ({
    ...amount,
    readings: amount.readings.map((range): Range => [pick(range), pick(range)]),
  });
  return [end(([least]) => least), end(([, most]) => most)];
}

const leastOf = ({ readings }: Amount) => Math.min(...readings.map(([least]) => least));

/** "500 pcs" lies in "500-999", in "300+" and in "from 300 pcs", and is "500". */
function fits(amount: Amount, quantity: string, isMinimum = false): boolean {
  const [known] = amountsIn(quantity);
  if (!known) return false;
  const [[least, most], [first, last]] = [countOf(amount), countOf(known)];
  return least >= first && (most <= last || known.isLeast || isMinimum);
}

/** Pieces are whole: "1.000" are a thousand of them. */
function countOf({ readings }: Amount): Range {
  return readings.reduce((known, other) => (other[0] > known[0] ? other : known));
}

/** An amount that is told about one of these needs a fact about it: in "at least 200 pcs, shines 8 hours", the first. */
const bound: Partial<Record<Amount['kind'], readonly Topic[]>> = {
  quantity: ['minimum', 'free', 'refund', 'replaces'],
  number: ['minimum', 'delivery', 'free'],
  time: ['delivery', 'warranty', 'refund', 'replaces'],
  percent: ['refund'],
};

function isSupported(claim: Claims, spoken: ReadonlySet<Topic>, known: Known): boolean {
  const isFact = (amount: Amount) => {
    const about = (bound[amount.kind] ?? []).filter((topic) => spoken.has(topic));
    return isTold(
      amount,
      known.facts.filter(({ topics }) => about.length === 0 || about.some((topic) => topics.has(topic))),
    );
  };
  // "Your 500 pcs are above our minimum"
  const isSold = (amount: Amount) =>
    amount.kind === 'quantity' &&
    known.quantities.some((quantity) => fits(amount, quantity, spoken.has('minimum')));
  return (
    claim.claimed.topics.every((topic) => isPublished(topic, claim, spoken, known.facts)) &&
    claim.claimed.amounts.every((amount) => amount.kind === 'money' || isFact(amount) || isSold(amount))
  );
}

const isTold = (amount: Amount, facts: Known['facts']) =>
  facts.some(({ amounts }) =>
    amounts.some((known) => (known.unit === amount.unit || isCount(known, amount)) && isSame(amount, known)),
  );

/** "2 samples" are 2 pieces, and so are "500 lamps". */
const isCount = (known: Amount, { kind, unit }: Amount) =>
  kind === 'quantity' && (known.kind === 'number' || unit === '');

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
  spoken: ReadonlySet<Topic>,
  facts: Known['facts'],
): boolean {
  const published = facts.filter((fact) => fact.topics.has(topic));
  if (needs[topic] === 'deed') return true;
  if (needs[topic] === 'person' || needs[topic] === 'event') return false;
  // That samples are free says nothing of repairs, nor of the freight; and free repairs are no present.
  if (needs[topic] === 'gift') {
    return published.some(
      (fact) =>
        fact.topics.has('sample') === spoken.has('sample') &&
        (spoken.has('replaces') || !fact.topics.has('replaces')) &&
        (fact.topics.has('delivery') || !topics.has('delivery')),
    );
  }
  const written = facts.flatMap((fact) => marksIn(fact.text));
  return (
    published.length > 0 && (topic !== 'certificate' || marksIn(text).every((mark) => written.includes(mark)))
  );
}
