import { withoutModels } from '../../../shared/text.ts';
import { type Amount, amountsIn, isCorrected } from './amounts.ts';
import { type Clause, clausesOf, disclaims, ifFirst } from './clauses.ts';
import { namesDate, needs, type Topic, topicsOf } from './topics.ts';
import { pieceUnits, saying } from './trade-words/patterns.ts';
import type { WordColumn } from './trade-words/trade-words.ts';

/** What a clause speaks of, and what of it needs a fact. */
export interface Claims {
  text: string;
  /** "I will check the stock" */
  leavesOpen: boolean;
  topics: ReadonlySet<Topic>;
  amounts: readonly Amount[];
  /** Those that assert something. */
  claimed: { topics: readonly Topic[]; amounts: readonly Amount[] };
}

const notes = saying('notes');
const denies = saying('denies');
const grants = saying('grants');
const otherNews = saying('papers', 'sample', 'ofGoods');
const each = new RegExp(`^\\s*(?:${saying('each').source})`, 'iu');
const before = (...columns: WordColumn[]) =>
  new RegExp(`(?:${saying(...columns).source})\\s*(?:${saying('is').source})?\\s*[:：=]?\\s*$`, 'iu');
const callsPrice = before('price');
const besideQuantity = new RegExp(`\\d\\s*${pieceUnits}\\s+\\p{L}{1,3}\\s+$`, 'iu');
const callsTerm = before('minimum', 'discount', 'delivery');

/** What a reply says, sentence by sentence. It may repeat what the customer has `asked` where it promises nothing. */
export function claimsIn(text: string, asked = '', names: readonly string[] = []): Claims[][] {
  const own = { amounts: amountsIn(withoutModels(asked, names)), topics: topicsOf(plain(asked)) };
  if (namesDate(asked)) own.topics.add('shipsSoon');
  return clausesOf(plain(text)).map((clauses) =>
    clauses
      .filter((clause) => !disclaims(clause))
      .map((clause) => ({
        ...claimsOf({ ...clause, text: withoutModels(clause.text, names) }, own),
        text: clause.text,
        leavesOpen: clause.leavesOpen,
      })),
  );
}

/** Accents as the table writes them, and Arabic without its short vowels. */
const plain = (text: string) => text.normalize('NFC').replace(/[\u064e-\u0652]/g, '');

function claimsOf(
  { text, asks, isQuestion, isCondition, ...manner }: Clause,
  own: Pick<Claims, 'amounts' | 'topics'>,
): Omit<Claims, 'text' | 'leavesOpen'> {
  // "1 piece" only says what a price is for.
  const named = amountsIn(text).filter(
    (amount) =>
      !isCorrected(text, amount) &&
      (amount.kind !== 'quantity' || amount.readings.some(([, most]) => most !== 1)),
  );
  const ownOf = (amount: Amount) => own.amounts.find((wanted) => isSame(amount, wanted));
  const isOwn = (amount: Amount) => ownOf(amount) !== undefined;
  const amounts = named.map((amount) => ({ ...amount, kind: kindOf(amount, text, ownOf(amount)) }));
  // "Yes, it arrived this morning" tells of money whoever has spoken of theirs.
  const isAnswer = own.topics.has('payment') && !otherNews.test(text);
  const namesSum = amounts.some((amount) => /money|percent/.test(amount.kind) && isOwn(amount));
  const topics = topicsOf(text, isAnswer || namesSum);
  // "If you decide this week"
  if (ifFirst.test(text) && !topics.has('delivery')) topics.delete('shipsSoon');
  const isShipped = topics.has('shipsSoon') && topics.has('delivery');
  // "Not toxic" promises something.
  const isDenied = denies.test(text) && !topics.has('safe');
  const leavesOpen = manner.leavesOpen || (manner.isForColleague && !isShipped);
  const isGranted = grants.test(text) && !isDenied && !(leavesOpen && isCondition);
  // "I will ask whether" is as good as "noted".
  const isNoted = !isGranted && (isQuestion || notes.test(text) || (leavesOpen && isCondition));
  const isUnsaid = (amount: Amount) =>
    isGranted || !((isNoted || asks || isCondition || leavesOpen || isDenied) && isOwn(amount));
  const isClaimed = (amount: Amount) => {
    // Who asked for three free samples may get two.
    if (topics.has('free') && /quantity|number/.test(amount.kind)) return !isNoted;
    switch (amount.kind) {
      case 'measure':
        return false;
      case 'percent':
        // "100 % cotton"
        return amount.digits !== '100' && isUnsaid(amount);
      case 'number':
        // "60 are fine" names a quantity, "we can do 3 colours" doesn't.
        return (
          !isOwn(amount) &&
          ((isGranted && amount.digits.length > 1) || callsTerm.test(text.slice(0, amount.start)))
        );
      case 'quantity':
        // "Your 300 pcs are above our minimum of 100 pcs" is true if the minimum is.
        if (topics.has('minimum')) return !isOwn(amount) || amounts.every(isOwn);
        return isGranted || !(isOwn(amount) || asks || isCondition);
      case 'time':
        // "Could you share your forecast for the next 12 months?"
        return (!isQuestion || isGranted || topics.has('delivery')) && isUnsaid(amount);
      default:
        return isUnsaid(amount);
    }
  };
  const isPromised = (topic: Topic) => {
    const isRepeated = isNoted && own.topics.has(topic);
    const isOpen = isQuestion || isDenied || (!isGranted && (leavesOpen || isRepeated));
    switch (needs[topic]) {
      case 'nothing':
        return false;
      case 'event':
        return !isQuestion && !isDenied && !isCondition;
      case 'deed':
        return !isOpen && !isNoted && !asks && !isCondition;
      case 'gift':
        // "It doesn't include the freight", but "if it isn't good, we refund you".
        return (
          !isRepeated &&
          !(isDenied && !ifFirst.test(text)) &&
          !(leavesOpen && !isGranted) &&
          !(isQuestion && topics.has('price'))
        );
      case 'person':
      case 'fact':
        return !isOpen;
    }
  };
  const claimed = { topics: [...topics].filter(isPromised), amounts: amounts.filter(isClaimed) };
  // A lower price is as good as its amount.
  if (claimed.amounts.some(({ kind }) => kind === 'money')) {
    claimed.topics = claimed.topics.filter((topic) => topic !== 'discount');
  }
  return { topics, amounts, claimed };
}

function kindOf(amount: Amount, text: string, own?: Amount): Amount['kind'] {
  if (isPrice(amount, text)) return 'money';
  if (amount.kind !== 'number' || !own || amount.digits.length === 1) return amount.kind;
  // "The 400" that the customer wants are pieces, and "the 1,200" that they paid are money.
  return own.kind === 'money' ? 'money' : 'quantity';
}

/** A price without its currency: "4.5 each", "price: 4", "3.40", "500 pcs at 4". */
function isPrice({ kind, digits, start, end }: Amount, text: string): boolean {
  if (kind !== 'number') return false;
  const [lead, rest] = [text.slice(0, start), text.slice(end)];
  const isAlone = besideQuantity.test(lead) && /^\s*(?:[.,;!]|$)/.test(rest);
  return isAlone || /^\d+[.,]\d\d$/.test(digits) || each.test(rest) || callsPrice.test(lead);
}

/** Whether one says what the other does. Customers leave units away: "600 of the lamps". */
export function isSame(amount: Amount, other: Amount): boolean {
  const isUnit = amount.unit === other.unit || other.kind === 'number' || amount.unit === '';
  return (
    isUnit &&
    amount.readings.some(([least, most]) =>
      other.readings.some((known) => known[0] <= least && (known[1] === most || other.isLeast)),
    )
  );
}
