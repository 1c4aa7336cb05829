/**
 * The amounts in a text: what a price, a quantity or a time was told as. They are found number by number, so that a
 * long text made of digits only takes no longer than any other.
 */

export interface MoneyClaim {
  currency: string;
  amount: number;
}

/** From the first to the second; a single quantity is both. */
export type QuantityRange = readonly [least: number, most: number];

export interface Duration {
  amount: number;
  unit: 'day' | 'week' | 'hour' | 'month';
}

/** An English word ends at Latin letters and digits. Chinese runs on without a blank: "报FOB价". */
export const englishWord = (words: string) =>
  `(?<![\\p{Script=Latin}\\p{Nd}_])(?:${words})(?![\\p{Script=Latin}\\p{Nd}_])`;

const number = '\\d+(?:[.,]\\d+)*';
const currencyCode = 'USD|EUR|CNY|RMB|JPY|GBP|AUD|CAD|HKD|SGD|RUB|AED|BRL|MXN';
const currencySign = '美元|欧元|人民币|元|円|日元|доллар(?:ов|а)?|долл\\.?|руб\\.?|\\$|€|£|¥';

const money = new RegExp(
  `(?<before>${currencyCode}|${currencySign})\\s*(?<after>${number})|` +
    // "100 euros" begins like a code and is none.
    `(?<!\\d|\\d[.,])(?<amount>${number})\\s*(?<currency>(?:${currencyCode})(?!\\p{Script=Latin})|${currencySign})`,
  'giu',
);

const currencies: Record<string, string> = {
  RMB: 'CNY',
  元: 'CNY',
  人民币: 'CNY',
  美元: 'USD',
  $: 'USD',
  欧元: 'EUR',
  '€': 'EUR',
  '£': 'GBP',
  円: 'JPY',
  日元: 'JPY',
};

export function moneyClaims(text: string): MoneyClaim[] {
  return Array.from(text.matchAll(money), ({ groups = {} }) => ({
    currency: canonicalCurrency(groups.before ?? groups.currency ?? ''),
    amount: numberValue(groups.after ?? groups.amount ?? ''),
  }));
}

/** One code for each currency. "¥" stays itself: it may be yuan or yen. */
export function canonicalCurrency(token: string): string {
  const code = token.toUpperCase();
  return currencies[code] ?? code;
}

/** Commas part thousands: "1,200.50" is 1200.5. */
export function numberValue(text: string): number {
  return Number(text.replaceAll(',', ''));
}

export function numbersIn(text: string): number[] {
  return (text.match(new RegExp(number, 'g')) ?? []).map(numberValue);
}

const pieceUnit =
  /\s*(?:(?:pcs?|pieces?|units?|sets?|unidades?|pièces?|Stück)(?![\p{L}\p{N}_])|件|套|台|штук|шт|個|개|قطعة)/iuy;
const rangeDash = /\s*[-–]\s*(?=\d)/y;

export function quantities(text: string): QuantityRange[] {
  const ranges: QuantityRange[] = [];
  const numbers = Array.from(text.matchAll(/\d[\d,]*/g), ({ 0: digits, index }) => ({
    value: numberValue(digits),
    start: index,
    end: index + digits.length,
  }));
  let taken = -1;
  for (const [index, first] of numbers.entries()) {
    if (index <= taken) continue;
    const second = numbers[index + 1];
    if (second && endOf(rangeDash, text, first.end) === second.start && endOf(pieceUnit, text, second.end)) {
      ranges.push([Math.min(first.value, second.value), Math.max(first.value, second.value)]);
      taken = index + 1;
    } else if (endOf(pieceUnit, text, first.end)) {
      ranges.push([first.value, first.value]);
    }
  }
  return ranges;
}

/** Where the match that begins at `start` ends, or 0. */
function endOf(pattern: RegExp, text: string, start: number): number {
  pattern.lastIndex = start;
  return pattern.test(text) ? pattern.lastIndex : 0;
}

const timeWord = [
  'days?|weeks?|months?|hours?|天|周|个月|小时|d[ií]as?|semanas?|meses?|jours?|semaines?|mois',
  'Tag(?:en?)?|Wochen?|Monat(?:en?)?|giorni|settimane|дней|дня|день|недель|недели|месяцев|месяца|месяц',
  'يوم|أيام|أسابيع|شهر|日|週間|일|주|ngày|tuần|วัน|สัปดาห์',
].join('|');
const duration = new RegExp(`(?<!\\d)(\\d+(?:\\.\\d+)?)\\s*(${timeWord})`, 'giu');

const unitOfWord: [Duration['unit'], RegExp][] = [
  ['day', /day|天|d[ií]a|jour|Tag|giorn|дн|день|يوم|أيام|ngày|วัน|^[日일]$/iu],
  ['week', /week|周|seman|semaine|Woche|settimane|недел|أسابيع|週間|tuần|สัปดาห์|^주$/iu],
  ['hour', /hour|小时/iu],
];

/** Units are never converted: whoever promises two weeks has not promised 14 days. */
export function durations(text: string): Duration[] {
  return Array.from(text.matchAll(duration), ([, amount, word = '']) => ({
    amount: Number(amount),
    unit: unitOfWord.find(([, words]) => words.test(word))?.[0] ?? 'month',
  }));
}

const tradeTerm = new RegExp(englishWord('EXW|FCA|FAS|FOB|CFR|CIF|CPT|CIP|DAP|DPU|DDP'), 'iu');

/** The first trade term. */
export function incoterm(text: string): string | undefined {
  return tradeTerm.exec(text)?.[0].toUpperCase();
}

/** What looks like a product's model: "A100", "XK-200". */
export function modelTokens(text: string): string[] {
  return text.match(/\b[A-Z](?=[A-Z]*\d)[A-Z\d]*(?:-[A-Z\d]+)*\b|\b[A-Z][A-Z\d]*-[A-Z\d-]+\b/g) ?? [];
}
