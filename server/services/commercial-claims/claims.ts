import { withoutModels } from '../../../shared/text.ts';
import { type Amount, amountsIn } from './amounts.ts';
import { type Clause, clausesOf, disclaims } from './clauses.ts';
import { namesDate, needs, type Topic, topicsOf } from './topics.ts';
import { pieceUnits, saying } from './trade-words/patterns.ts';
import type { WordColumn } from './trade-words/trade-words.ts';

/** What a clause speaks of, and what of it needs a fact. */
export interface Claims {
  text: string;
  topics: ReadonlySet<Topic>;
  amounts: readonly Amount[];
  /** Those that assert something. */
  claimed: { topics: readonly Topic[]; amounts: readonly Amount[] };
}

const notes = saying('notes');
const grants = saying('grants');
const each = new RegExp(`^\\s*(?:${saying('each').source})`, 'iu');
const before = (...columns: WordColumn[]) =>
  new RegExp(`(?:${saying(...columns).source})\\s*(?:${saying('is').source})?\\s*[:：=]?\\s*$`, 'iu');
const callsPrice = before('price');
const besideQuantity = new RegExp(`\\d\\s*${pieceUnits}\\s+\\p{L}{1,3}\\s+$`, 'iu');
const callsTerm = before('minimum', 'discount', 'delivery');

/** What a reply says, sentence by sentence. It may repeat what the customer has `asked` where it promises nothing. */
export function claimsIn(text: string, asked = '', names: readonly string[] = []): Claims[][] {
  const own = { amounts: amountsIn(withoutModels(asked, names)), topics: topicsOf(asked.normalize('NFC')) };
  if (namesDate(asked)) own.topics.add('shipsSoon');
  return clausesOf(text.normalize('NFC')).map((clauses) =>
    clauses
      .filter((clause) => !disclaims(clause))
      .map((clause) => ({
        ...claimsOf({ ...clause, text: withoutModels(clause.text, names) }, own),
        text: clause.text,
      })),
  );
}

function claimsOf(
  { text, asks, isQuestion, isCondition, ...manner }: Clause,
  own: Pick<Claims, 'amounts' | 'topics'>,
): Omit<Claims, 'text'> {
  // "1 piece" only says what a price is for.
  const named = amountsIn(text).filter(
    ({ kind, readings: [range] }) => kind !== 'quantity' || range?.[1] !== 1,
  );
  const amounts = named.map((amount) =>
    isPrice(amount, text) ? { ...amount, kind: 'money' as const } : amount,
  );
  const isOwn = (amount: Amount) => own.amounts.some((wanted) => isSame(amount, wanted));
  const topics = topicsOf(
    text,
    amounts.some((amount) => /money|percent/.test(amount.kind) && isOwn(amount)),
  );
  const isShipped = topics.has('shipsSoon') && topics.has('delivery');
  const leavesOpen = manner.leavesOpen || (manner.isForColleague && !isShipped);
  const isGranted = grants.test(text) && !(leavesOpen && isCondition);
  // "I will ask whether" is as good as "noted".
  const isNoted = !isGranted && (isQuestion || notes.test(text) || (leavesOpen && isCondition));
  const isUnsaid = (amount: Amount) =>
    isGranted || !((isNoted || asks || isCondition || leavesOpen) && isOwn(amount));
  const isClaimed = (amount: Amount) => {
    switch (amount.kind) {
      case 'measure':
        return false;
      case 'percent':
        // "100 % cotton"
        return amount.digits !== '100' && isUnsaid(amount);
      case 'number':
        return !isOwn(amount) && callsTerm.test(text.slice(0, amount.start));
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
    const isOpen = isQuestion || (!isGranted && (leavesOpen || isRepeated));
    switch (needs[topic]) {
      case 'nothing':
        return false;
      case 'event':
        return !isQuestion && !isCondition;
      case 'deed':
        return !isOpen && !isNoted && !asks && !isCondition;
      case 'gift':
        return !isRepeated && !(leavesOpen && isCondition) && !(isQuestion && topics.has('price'));
      case 'person':
      case 'fact':
        return !isOpen;
    }
  };
  const claimedTopics = [...topics].filter(isPromised);
  return { topics, amounts, claimed: { topics: claimedTopics, amounts: amounts.filter(isClaimed) } };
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
      other.readings.some((known) => known[0] <= least && known[1] === most),
    )
  );
}
