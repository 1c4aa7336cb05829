import { saying } from './trade-words/patterns.ts';

/** What a text speaks of, beside its amounts. */

const columns = [
  'stock',
  'free',
  'refund',
  'warranty',
  'lifelong',
  'certificate',
  'discount',
  'bankAccount',
  'orderConfirmed',
  'minimum',
  'delivery',
  'price',
  'sample',
] as const;

export type Topic = (typeof columns)[number] | 'moneyArrived' | 'shipsSoon';

const words = columns.map((topic) => [topic, saying(topic)] as const);
const [payment, arrived, soon] = (['payment', 'arrived', 'soon'] as const).map(saying);

/** The names of certificates are the same everywhere. "EN" alone is a language, and "reach" a word. */
const standard =
  /(?<![\p{L}\p{N}])(?:(?:EN|DIN|ASTM|IEC|ANSI)[\s-]?\d+|(?:CE|UKCA|FDA|LFGB|CPSIA|RoHS|REACH|UL|ETL|FCC|GS|TÜV|BSCI|ISO|CCC|PSE|EAC|GOTS|FSC|SASO|NSF)(?:[\s-]?\d+)?)(?!\p{L}|\p{N})/gu;

export const standardsIn = (text: string): string[] =>
  (text.match(standard) ?? []).map((name) => name.replace(/[\s-]/g, ''));

/** Money may be named by its `sum` alone: "Got the USD 500". */
export function topicsOf(text: string, sum = false): Set<Topic> {
  const topics = new Set<Topic>(words.filter(([, pattern]) => pattern.test(text)).map(([topic]) => topic));
  if (standardsIn(text).length > 0) topics.add('certificate');
  if ((sum || payment?.test(text)) && arrived?.test(text)) topics.add('moneyArrived');
  if (topics.has('delivery') && !topics.has('sample') && soon?.test(text)) topics.add('shipsSoon');
  return topics;
}
