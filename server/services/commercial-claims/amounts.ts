import { approvedCurrencies } from '../../../shared/reception/business-records.ts';
import { around, numberWords, unitsOf, unitWords } from './trade-words/patterns.ts';

/** The amounts in a text: what a price, a quantity or a time was told as. */

export interface Amount {
  kind: 'money' | 'quantity' | 'measure' | 'time' | 'percent' | 'number';
  /** A currency, a unit of quantity or time. */
  unit: string;
  /** One for each way to read it: "2.850" is nearly three, or nearly three thousand. */
  readings: readonly Range[];
  /** "From 500 pcs", "500 pcs and up" */
  isLeast: boolean;
  digits: string;
  start: number;
  end: number;
}

/** A single number is both ends; "1000+" has no end. */
export type Range = readonly [least: number, most: number];

export interface MoneyClaim {
  currency: string;
  amount: number;
}

interface Unit {
  kind: Amount['kind'];
  unit: string;
  words: string;
}

/** Codes and signs, which all languages share. "¥" may be yuan or yen, and stays itself. */
const currencySigns: Record<string, string> = {
  USD: '(?:US|(?<!R))\\$',
  BRL: 'R\\$',
  CNY: 'RMB',
  EUR: '€',
  GBP: '£',
  RUB: '₽',
  KRW: '₩',
  INR: '₹',
  THB: '฿',
  VND: '₫',
  '¥': '[¥￥]',
  // Whoever may "try 5 samples" is offered no lira.
  TRY: '₺|(?-i:TRY)',
};
const currencies: Unit[] = [
  ...Object.entries(currencySigns),
  ...approvedCurrencies.filter((code) => code !== 'TRY').map((code): [string, string] => [code, code]),
  ...unitsOf('money'),
].map(([unit, words]) => ({ kind: 'money', unit, words: `(?:${words})(?!\\p{Script=Latin})` }));

/** Those that a number in words may stand before: "一块" is a piece of something, too. */
const countedCurrencies = currencies.filter(({ unit }) => unit !== 'CNY');
const percent: Unit = { kind: 'percent', unit: '%', words: `[%％٪]|${unitWords('percent')}` };
/** Without "piece" and "set", which a number in words says too often: "one set of samples". */
const timesAndShares: Unit[] = [
  percent,
  ...unitsOf('times').map(([unit, words]): Unit => ({ kind: 'time', unit, words })),
];
const units: Unit[] = [
  ...currencies,
  ...timesAndShares,
  ...unitsOf('quantities').map(([unit, words]): Unit => {
    return { kind: unit === 'piece' || unit === 'set' ? 'quantity' : 'measure', unit, words };
  }),
];

const anyWord = (list: readonly Unit[]) => list.map(({ words }) => words).join('|');
const blank = '[^\\S\\n]*';
const behind = units.map(({ words, ...unit }) => ({
  ...unit,
  pattern: new RegExp(`${blank}-?${blank}(?:${words})`, 'iuy'),
}));
/** "USD 4", and in Turkish "%10". */
const before = [...currencies, percent].map(({ words, ...unit }) => ({
  ...unit,
  pattern: new RegExp(`(?:${words})${blank}$`, 'iu'),
}));

const digits = '(?<!\\p{Script=Latin}-?)\\d{1,3}(?:[ \\u00a0\\u202f]\\d{3})+(?!\\d)|\\d+(?:[.,]\\d+)*';
const anyNumber = new RegExp(
  `${digits}|(?:${numberWords.join('|')})(?=[\\s-]*(?:${anyWord([...timesAndShares, ...countedCurrencies])}))`,
  'giu',
);
const wordValues = numberWords.map((words) => new RegExp(`^(?:${words})$`, 'iu'));
const upTo = new RegExp(
  `${blank}(?:(?<open>\\+)|(?:[-–—~～/]|${unitWords('to')})${blank}(?:${anyWord(currencies)})?${blank}(?<last>${digits}))`,
  'iuy',
);

/** "TB-500" and "A100" are names; "MOQ500件" and "FOB5" tell an amount. */
const name = /(?<!MOQ|EXW|FCA|FAS|FOB|CFR|CIF|CPT|CIP|DAP|DPU|DDP)(?<=\p{Script=Latin}[\p{Nd}-]*)$/iu;

/** "1,200.50", and as half the world writes it, "1.200,50". A date is neither. */
const waysToWrite = [
  { form: /^(?:\d+|\d{1,3}(?:[,\s]\d{2,3})*[,\s]\d{3})(?:\.\d+)?$/, thousands: /[,\s]/g },
  { form: /^(?:\d+|\d{1,3}(?:[.\s]\d{3})+)(?:,\d+)?$/, thousands: /[.\s]/g },
];

function valuesOf(written: string): number[] {
  const word = wordValues.findIndex((words) => words.test(written));
  if (word >= 0) return [word + 1];
  const values = waysToWrite
    .filter(({ form }) => form.test(written))
    .map(({ thousands }) => Number(written.replace(thousands, '').replace(',', '.')));
  return [...new Set(values)];
}

export function amountsIn(text: string): Amount[] {
  const plain = withPlainDigits(text);
  const amounts: Amount[] = [];
  let end = 0;
  for (const { 0: written, index: start } of plain.matchAll(anyNumber)) {
    if (start < end) continue;
    const lead = plain.slice(Math.max(end, start - 24), start);
    const mark = before.find(({ pattern }) => pattern.test(lead));
    if (!mark && name.test(lead)) continue;
    end = start + written.length;
    const range = matchAt(upTo, plain, end);
    const rangeEnd = end + (range?.[0].length ?? 0);
    // "USD 4/500 pcs" names two amounts.
    const isRange = range && !(mark && unitAt(plain, rangeEnd)?.kind === 'quantity');
    if (isRange) end = rangeEnd;
    const unit = unitAt(plain, end);
    end = unit?.end ?? end;
    const { kind, unit: unitName } = unit ?? mark ?? { kind: 'number', unit: '' };
    const readings = readingsOf(written, isRange ? range.groups : undefined);
    const isLeast = !isRange && isAtLeast(plain, { start, end });
    if (readings.some(([first]) => kind !== 'time' || first < 1000))
      amounts.push({ kind, unit: unitName, readings, isLeast, digits: written, start, end });
  }
  return amounts;
}

const isAtLeast = around('atLeast');
/** "Not 500 pcs, 800 pcs" */
export const isCorrected = around('notThis');

function matchAt(pattern: RegExp, text: string, at: number): RegExpExecArray | null {
  pattern.lastIndex = at;
  return pattern.exec(text);
}

function unitAt(text: string, at: number): (Pick<Amount, 'kind' | 'unit'> & { end: number }) | undefined {
  for (const { kind, unit, pattern } of behind) {
    const found = matchAt(pattern, text, at);
    if (found) return { kind, unit, end: at + found[0].length };
  }
  return undefined;
}

function readingsOf(written: string, { last = written, open }: Record<string, string> = {}): Range[] {
  const lasts = valuesOf(last);
  return valuesOf(written).map((first, way) => {
    const other = open ? Number.POSITIVE_INFINITY : (lasts[way] ?? lasts[0] ?? first);
    return [Math.min(first, other), Math.max(first, other)];
  });
}

/** One code for each currency, however it is written. */
export function canonicalCurrency(written: string): string {
  return amountsIn(`${written} 1`)[0]?.unit ?? written;
}

export function moneyClaims(text: string): MoneyClaim[] {
  return amountsIn(text)
    .filter(({ kind }) => kind === 'money')
    .map(({ unit, readings: [[amount] = [0]] }) => ({ currency: unit, amount }));
}

/** Arabic, Thai and wide digits as plain ones, each in its place. */
export function withPlainDigits(text: string): string {
  return text
    .replace(/[٠-٩۰-۹๐-๙０-９]/g, (digit) => String(digit.charCodeAt(0) % 16))
    .replace(/(?<=\d)[٫٬](?=\d)/g, (sign) => (sign === '٫' ? '.' : ','));
}

/** What looks like a product's model: "A100", "XK-200". */
export function modelTokens(text: string): string[] {
  return text.match(/\b[A-Z](?=[A-Z]*\d)[A-Z\d]*(?:-[A-Z\d]+)*\b|\b[A-Z][A-Z\d]*-[A-Z\d-]+\b/g) ?? [];
}
