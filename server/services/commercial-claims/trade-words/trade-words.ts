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
 * column. "certif*" goes on, "*zahlung" may begin anywhere, "production … starts" has a few words between, and the rest is
 * as in any pattern. Each column is read for all languages at once: an entry must mean nothing else in another one.
 */
export interface TradeWords {
  /** What stands behind the number of an amount. Currencies by their codes, and the hundredths of all by "¢". */
  money: Readonly<Record<string, string>>;
  quantities: Readonly<Record<ReceptionUnit, string>>;
  /** Working days are a unit of their own: nobody converts them. */
  times: Readonly<Record<TimeUnit, string>>;
  percent: string;
  /** "USD 4 each" */
  each: string;
  /** One to ten, in their order, as they are written before a unit. */
  numbers: string;
  /** Between the ends of a range: "25 to 30". */
  to: string;
  /** "From 500 pcs", "500 pcs and up": the number is "#". */
  atLeast: string;
  /** "Not 500 pcs", "instead of 500 pcs" */
  notThis: string;
  /** Between a word and its number: "the price is 4". */
  is: string;

  /** Topics. These promise something. */
  stock: string;
  free: string;
  /** Money that goes back, or goods. */
  refund: string;
  /** New ones for broken ones: "we make it good". */
  replaces: string;
  lifelong: string;
  warranty: string;
  certificate: string;
  /** "Not toxic" */
  safe: string;
  /** A lower price, or other terms that not everybody gets: to pay later, to sell alone. */
  discount: string;
  bankAccount: string;
  /** How far an order is: accepted, in production, under way. */
  orderConfirmed: string;
  /** "Don't worry": whoever says so promises something. */
  assures: string;
  /** Money of the customer's. */
  payment: string;
  /** How one pays: with one of these, the payment is none that was made. */
  terms: string;
  /** That the money is here. */
  arrived: string;
  /** What a date is about. */
  delivery: string;
  /** "By Friday": a promise, unless papers, samples or good wishes are spoken of. The days themselves need no words. */
  soon: string;
  /** A promise only beside a delivery. */
  atOnce: string;
  /** These only tell what an amount is about. */
  price: string;
  minimum: string;
  sample: string;
  /** What one sends to bring a deal forward. */
  papers: string;
  /** What is said of goods that have arrived, and not of money: that they are broken, or how glad one is. */
  ofGoods: string;
  /** "Happy New Year", "thank you" */
  wishes: string;

  /** Manner. Here a new clause begins: "but", "and we". */
  but: string;
  and: string;
  we: string;
  /** "The price", "delivery": a new point, told in the same manner. */
  restarts: string;
  /** "We can't confirm", at the beginning. */
  disclaims: string;
  /** "We don't have it", "it hasn't arrived" */
  denies: string;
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
