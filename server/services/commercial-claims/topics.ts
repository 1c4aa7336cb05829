import { dates, saying } from './trade-words/patterns.ts';

/** What a text speaks of, beside its amounts, and what it takes to say so. */

type Needs =
  /** Something that the owner has published on the same topic. */
  | 'fact'
  /** The same, in a question too: nobody asks "would you like a free sample?" who has none to give. */
  | 'gift'
  /** A person's word: nothing that is published makes it true. */
  | 'person'
  /** It has happened, or it hasn't, and to have noted something doesn't make it so. */
  | 'event'
  /** The customer's own act: it may be asked for, awaited and noted. */
  | 'deed'
  /** Nothing: it only tells what an amount is about. */
  | 'nothing';

const columns = {
  stock: 'fact',
  warranty: 'fact',
  lifelong: 'fact',
  certificate: 'fact',
  safe: 'fact',
  free: 'gift',
  refund: 'gift',
  replaces: 'gift',
  discount: 'person',
  bankAccount: 'person',
  assures: 'person',
  orderConfirmed: 'event',
  minimum: 'nothing',
  delivery: 'nothing',
  price: 'nothing',
  sample: 'nothing',
} as const satisfies Record<string, Needs>;

export type Topic = keyof typeof columns | 'payment' | 'moneyArrived' | 'shipsSoon';

export const needs: Readonly<Record<Topic, Needs>> = {
  ...columns,
  payment: 'deed',
  moneyArrived: 'event',
  shipsSoon: 'person',
};

const words = (Object.keys(columns) as (keyof typeof columns)[]).map(
  (topic) => [topic, saying(topic)] as const,
);
const payment = saying('payment');
const terms = saying('terms', 'percent');
const arrived = saying('arrived');
const soon = saying('soon');
const atOnce = saying('atOnce');
const papers = saying('papers');
const wishes = saying('wishes');

/** The names of certificates are the same everywhere. "EN" alone is a language, and "reach" a word. */
const standard =
  /(?<![\p{Script=Latin}\p{N}])(?:(?:EN|DIN|ASTM|IEC|ANSI)[\s-]?\d+|(?:CE|UKCA|FDA|LFGB|CPSIA|RoHS|REACH|WEEE|UL|ETL|CSA|FCC|GS|VDE|TÜV|SGS|BSCI|SMETA|Sedex|SA|ISO|IFS|BRC|HACCP|GMP|CCC|CQC|PSE|PSC|JIS|KC|KS|BIS|ISI|EAC|ГОСТ|GOST|SASO|SABER|GCC|ESMA|TSE|INMETRO|ANATEL|NOM|IRAM|SIRIM|SNI|TISI|SABS|SAA|RCM|GOTS|GRS|OCS|BCI|OEKO-TEX|Oeko-Tex|FSC|PEFC|NSF|EPA|CARB|DOT|ECE|ATEX|MSDS|Prop(?= ?65))(?:[\s-]?\d+)?)(?![\p{Script=Latin}\p{N}])/gu;

const standardsIn = (text: string): string[] =>
  (text.match(standard) ?? []).map((name) => name.replace(/[\s-]/g, ''));

/** What a certificate may be called: "KEBS approved" names a standard that no list has. */
export const marksIn = (text: string): string[] => [
  ...standardsIn(text),
  ...(text.match(/(?<![\p{L}\p{N}-])\p{Lu}{2,}(?![\p{L}\p{N}-])/gu) ?? []),
];

export const namesDate = (text: string) => soon.test(text) || dates.test(text);

function shipsSoon(text: string, topics: ReadonlySet<Topic>): boolean {
  if (topics.has('sample') || papers.test(text)) return false;
  if (topics.has('delivery')) return namesDate(text) || atOnce.test(text);
  return namesDate(text) && !wishes.test(text);
}

/** It may be clear that the text `tellsOfMoney`: "Got the USD 500". */
export function topicsOf(text: string, tellsOfMoney = false): Set<Topic> {
  const topics = new Set<Topic>(words.filter(([, pattern]) => pattern.test(text)).map(([topic]) => topic));
  if (standardsIn(text).length > 0) topics.add('certificate');
  const isPayment = payment.test(text);
  if (isPayment && !/[%％]/.test(text) && !terms.test(text)) topics.add('payment');
  if ((tellsOfMoney || isPayment) && arrived.test(text)) topics.add('moneyArrived');
  if (shipsSoon(text, topics)) topics.add('shipsSoon');
  return topics;
}
