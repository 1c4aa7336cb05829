import { sentencesOf } from '../../../shared/sentences.ts';
import { amountsIn } from './amounts.ts';
import { saying } from './trade-words/patterns.ts';

export interface Clause {
  text: string;
  /** It stands in a question or a request. */
  asks: boolean;
  /** It is what is asked for: "is it in stock?" */
  isQuestion: boolean;
  /** "Once the deposit has arrived" */
  isCondition: boolean;
  /** "I will check the stock" */
  leavesOpen: boolean;
  /** "A colleague will" */
  isForColleague: boolean;
}

const [but, and, we, restarts, notes] = (['but', 'and', 'we', 'restarts', 'notes'] as const).map(
  (column) => `(?:${saying(column).source})`,
);
/** Somebody else speaks or acts from here on: what was left open before excuses no offer that follows. */
const newStart = new RegExp(
  `(?<=^\\s*${notes}\\s*[,，、،])|[,，،]\\s*(?=${we}|${but})|${and}\\s*(?=${we})|${but}|(?=¿)`,
  'iu',
);
const newPoint = new RegExp(`[,，،]\\s*(?=${restarts})|${and}\\s*(?=${restarts})`, 'iu');
/** "We have it, how many do you need?" asks in its last part only. */
const lastPart = /(?<=[,，、،](?!\d))(?!.*[,，、،](?!\d))/su;

const asking = saying('asks');
const condition = saying('conditions');
export const ifFirst = new RegExp(`^\\s*(?:${condition.source})`, 'iu');
const open = saying('leavesOpen', 'asksFactory');
const colleagues = saying('colleagues');

/** The sentences with their clauses. */
export function clausesOf(text: string): Clause[][] {
  return sentencesOf(withoutListNumbers(text))
    .flatMap((sentence) => sentence.split(/(?<=[;；])/))
    .map((sentence) => {
      const asks = /[?？؟]\s*$/.test(sentence) || asking.test(sentence);
      const parts = sentence.replace(/(?:[;；。！？!?؟.]+\s*|\n+)$/, '').split(newStart);
      const last = asks ? (parts.pop() ?? '').split(lastPart) : [];
      return [...parts, ...last].flatMap((part, index, all) => {
        const isQuestion = asks && index === all.length - 1;
        const manner = {
          asks,
          isQuestion,
          isCondition: condition.test(part),
          // "Whether it has that certificate, our team will check."
          leavesOpen: open.test(part) || (ifFirst.test(part) && open.test(all[index + 1] ?? '')),
          isForColleague: colleagues.test(part),
        };
        return part.split(newPoint).map((clause) => ({ text: clause, ...manner }));
      });
    });
}

const disclaimer = new RegExp(`^\\s*(?:${saying('disclaims').source})`, 'iu');
const proposal = saying('price', 'delivery', 'discount', 'orderConfirmed');

/** The clauses that assert something, a line each. Disclaimers and plain questions to the customer are left out. */
export function commercialAssertionText(text: string): string {
  return clausesOf(text)
    .flat()
    .filter((clause) => !disclaims(clause) && !(clause.isQuestion && !proposes(clause.text)))
    .map(({ text }) => text)
    .filter((clause) => clause.trim())
    .join('\n');
}

/** "We can't confirm the stock, USD 4 is fine" offers something all the same; a comma within a number parts nothing. */
export function disclaims({ text }: Clause): boolean {
  return disclaimer.test(text) && !proposes(text.replace(/^.*?(?:[,，](?!\d)|$)/s, ''));
}

/** A question that names a price or a delivery is an offer all the same. */
function proposes(text: string): boolean {
  return proposal.test(text) || amountsIn(text).some(({ kind }) => kind !== 'number');
}

/** "To work out the price, please tell us: 1. the quantity 2. the port" names no amount: only a list counts from one. */
export function withoutListNumbers(text: string): string {
  let counted = 0;
  const plain = text.replace(
    /(?<![\p{L}\p{N}.,])[(（]?(\d{1,2})[.．)）、]\s*(?=[*_]*\p{L})/gu,
    (found, number) => {
      if (Number(number) !== counted + 1) return found;
      counted++;
      return '\n';
    },
  );
  return counted > 1 ? plain : text;
}
