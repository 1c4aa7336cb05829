import { type TradeWords, tradeWords, type WordColumn } from './trade-words.ts';

const rows: readonly TradeWords[] = Object.values(tradeWords);

const parted = '\\p{Script=Latin}\\p{Script=Cyrillic}';
const begins = `(?<![${parted}\\p{Script=Hangul}_])`;
const ends = `(?![${parted}\\p{Nd}_])`;

/** An English word ends at Latin letters and digits. Chinese runs on without a blank: "报FOB价". */
export const englishWord = (words: string) =>
  `(?<![\\p{Script=Latin}\\p{Nd}_])(?:${words})(?![\\p{Script=Latin}\\p{Nd}_])`;

const entriesOf = (column: string) => column.split(/,\s+/);

/** What the entries of these columns say, as a pattern. Words end where they end: "200 dial gauges" are no days. */
export function patternOf(columns: readonly string[], start = ''): string {
  const entries = columns.flatMap(entriesOf);
  // Each boundary is written once for all that have it: there are thousands of entries.
  const groups = Map.groupBy(
    entries,
    (entry) => `${beginsWord(entry) ? start : ''}|${endsWord(entry) ? ends : ''}`,
  );
  return [...groups]
    .map(([boundaries, group]) => {
      const [before, after] = boundaries.split('|');
      return `${before}(?:${group.map(wordsOf).join('|')})${after}`;
    })
    .join('|');
}

/** Korean parts its words, but has the small ones right behind the noun. "*zahlung" may begin anywhere. */
const beginsWord = (entry: string) =>
  /^[^\p{L}*]*[\p{Script=Latin}\p{Script=Cyrillic}\p{Script=Hangul}]/u.test(entry);
const endsWord = (entry: string) => /[\p{Script=Latin}\p{Script=Cyrillic}]\P{L}*$/u.test(entry);

/** No part is without limit: a reply may be long, and have no blank or nothing else. */
const wordsOf = (entry: string) =>
  entry
    .replace(/^\*/, '')
    .replaceAll(/\((?!\?)/g, '(?:')
    .replaceAll('*', '\\p{L}{0,30}')
    .replaceAll("'", "['’]")
    .replaceAll(' … ', '(?: [^,;，；]{0,40})? ')
    .replaceAll('…', '[^,;，；]{0,40}')
    .replaceAll(' ?', '\\s{0,3}')
    .replaceAll(' ', '\\s{1,3}');

/** What all languages have in these columns: answers mix them, and nobody always knows which one a text is in. */
export const saying = (...columns: WordColumn[]) =>
  new RegExp(
    patternOf(
      columns.flatMap((column) => rows.map((row) => row[column])),
      begins,
    ),
    'iu',
  );

/** Whether a text has one of these around an amount: "from #", "# and up". */
export function around(column: 'atLeast' | 'notThis') {
  const entries = rows.flatMap((row) => entriesOf(row[column]));
  const [before, behind] = [/ ?#$/, /^# ?/].map((place) =>
    patternOf(
      entries.filter((entry) => place.test(entry)).map((entry) => entry.replace(place, '')),
      begins,
    ),
  );
  const lead = new RegExp(`(?:${before})\\s*$`, 'iu');
  const rest = new RegExp(`^\\s*(?:${behind})`, 'iu');
  return (text: string, { start, end }: { start: number; end: number }) =>
    lead.test(text.slice(Math.max(0, start - 24), start)) || rest.test(text.slice(end, end + 24));
}

/** The months and weekdays of all languages. In English, one of them "may" be another word. */
export const dates = new RegExp(
  patternOf([...new Set(Object.keys(tradeWords).flatMap(dateWords))], begins),
  'iu',
);

function dateWords(language: string): string[] {
  const date = new Intl.DateTimeFormat(language, { weekday: 'long', month: 'long', day: 'numeric' });
  // Every nineteenth day of a year meets them all.
  return Array.from({ length: 20 }, (_, index) => date.formatToParts(new Date(2026, 0, 1 + 19 * index)))
    .flat()
    .filter(({ type, value }) => /month|weekday/.test(type) && /\p{L}/u.test(value) && value !== 'May')
    .map(({ value }) => value);
}

/** What all languages have in a column for behind a number, with or without a blank: "500pcs", "2-jährige". */
export const unitWords = (column: WordColumn) => patternOf(rows.map((row) => row[column]));

/** Each unit or currency with its words in all languages. */
export function unitsOf(column: 'money' | 'quantities' | 'times'): [unit: string, words: string][] {
  const words = new Map<string, string[]>();
  for (const [unit, entries] of rows.flatMap((row) => Object.entries(row[column]))) {
    words.set(unit, [...(words.get(unit) ?? []), patternOf([entries])]);
  }
  return [...words].map(([unit, patterns]) => [unit, patterns.join('|')]);
}

/** What is counted: "500 pcs", "20 sets". */
export const pieceUnits = `(?:${unitsOf('quantities')
  .filter(([unit]) => unit === 'piece' || unit === 'set')
  .map(([, words]) => words)
  .join('|')})`;

/** From one to ten. German writes them and their unit in one word: "zweijährige". */
export const numberWords = Array.from({ length: 10 }, (_, index) => {
  return `${begins}(?:${rows.map(({ numbers }) => entriesOf(numbers)[index]).join('|')})`;
});
