import type { ReceptionUnit } from '../../../../shared/reception/business-records.ts';
import type { AnswerLanguage } from '../../../../shared/translation/languages.ts';
import { arabic } from './arabic.ts';
import { chinese } from './chinese.ts';
import { english } from './english.ts';
import { french } from './french.ts';
import { german } from './german.ts';
import { italian } from './italian.ts';
import { japanese } from './japanese.ts';
import { korean } from './korean.ts';
import { portuguese } from './portuguese.ts';
import { russian } from './russian.ts';
import { spanish } from './spanish.ts';
import { thai } from './thai.ts';
import { turkish } from './turkish.ts';
import { vietnamese } from './vietnamese.ts';

/**
 * The words by which a language speaks of prices and terms: all that checks know of it. Commas part the entries of a
 * column. "certif*" goes on, "production … starts" has a few words between, and the rest is as in any pattern.
 * Each column is read for all languages at once: an entry must mean nothing else in another one.
 */
export interface TradeWords {
  /** What stands behind the number of an amount. Currencies by their codes. */
  money: Readonly<Record<string, string>>;
  quantities: Readonly<Record<ReceptionUnit, string>>;
  /** Working days are a unit of their own: nobody converts them. */
  times: Readonly<Record<TimeUnit, string>>;
  percent: string;
  /** "USD 4 each" */
  each: string;
  /** One to ten, in their order, as they are written before a time. */
  numbers: string;
  /** Between the ends of a range: "25 to 30". */
  to: string;
  /** Between a word and its number: "the price is 4". */
  is: string;

  /** Topics. These promise something. */
  stock: string;
  free: string;
  /** Money or goods that go back, and new ones for broken ones. */
  refund: string;
  warranty: string;
  lifelong: string;
  certificate: string;
  /** A lower price, or other terms that not everybody gets: to pay later, to sell alone. */
  discount: string;
  bankAccount: string;
  /** How far an order is: accepted, in production, under way. */
  orderConfirmed: string;
  /** "Don't worry": whoever says so promises something. */
  assures: string;
  /** Money of the customer's, unless the text tells how one pays. */
  payment: string;
  terms: string;
  arrived: string;
  /** A date is promised, unless papers, samples or good wishes are spoken of. "At once" only with a delivery. */
  soon: string;
  atOnce: string;
  delivery: string;
  /** These only tell what an amount is about. */
  price: string;
  minimum: string;
  sample: string;
  /** What one sends to bring a deal forward. */
  papers: string;
  /** "Happy New Year", "thank you" */
  wishes: string;

  /** Manner. Here a new clause begins: "but", "we", "the price". */
  but: string;
  and: string;
  we: string;
  restarts: string;
  /** "We can't confirm", at the beginning. */
  disclaims: string;
  /** A request, or a question that needs no mark. */
  asks: string;
  /** "Noted" */
  notes: string;
  /** "Once", "whether" */
  conditions: string;
  /** "I will check" */
  leavesOpen: string;
  /** "A colleague will": what they tell is left open, and not that they ship it. */
  colleagues: string;
  /** That the factory will be asked. */
  asksFactory: string;
  /** "We can", "no problem" */
  grants: string;

  /** What customers are asked, so that nobody is asked again. */
  whichProduct: string;
  howMany: string;
  whichCountry: string;
  whichPackaging: string;
  /** Whoever has named the country may still be asked for the port, and who has named the quantity, for the colours. */
  finer: string;
}

export type TimeUnit = 'hour' | 'workday' | 'day' | 'week' | 'month' | 'year';

/** The columns that are one text. */
export type WordColumn = Exclude<keyof TradeWords, 'money' | 'quantities' | 'times'>;

export const tradeWords: Readonly<Record<AnswerLanguage, TradeWords>> = {
  en: english,
  es: spanish,
  pt: portuguese,
  fr: french,
  de: german,
  ru: russian,
  ar: arabic,
  it: italian,
  tr: turkish,
  ja: japanese,
  ko: korean,
  vi: vietnamese,
  th: thai,
  'zh-CN': chinese,
};
