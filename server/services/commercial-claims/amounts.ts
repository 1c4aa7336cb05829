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

/** A unit may follow its number without a blank: "500pcs". */
export const englishUnit = (words: string) => `(?:${words})(?![\\p{Script=Latin}\\p{Nd}_])`;

const number = '\\d+(?:[.,]\\d+)*';

/** From its first digit on: "2.500 pcs" are no 500. */
export const wholeNumber = `(?<!\\d[.,]?)${number}`;

const currencyCode = 'USD|EUR|CNY|RMB|JPY|GBP|AUD|CAD|HKD|SGD|RUB|AED|BRL|MXN';
const currencySign = '美元|欧元|人民币|元|円|日元|доллар(?:ов|а)?|долл\\.?|руб\\.?|\\$|€|£|¥';

/** The number belongs to a model, and the price comes after it: "A100 USD 5". */
const modelBeforePrice = `(?<=\\p{Script=Latin}-?)${number}\\s*(?:${currencyCode}|${currencySign})\\s*\\d`;

const money = new RegExp(
  `(?<before>${currencyCode}|${currencySign})\\s*(?<after>${number})|` +
    // "100 euros" begins like a code and is none.
    `(?<!\\d|\\d[.,])(?!${modelBeforePrice})(?<amount>${number})\\s*(?<currency>(?:${currencyCode})(?!\\p{Script=Latin})|${currencySign})`,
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

const currency = `(?:${currencyCode}|${currencySign})`;
const priceWord = '(?:(?<![\\p{Script=Latin}\\p{Nd}_])price|价格|单价|报价)\\s*(?:(?:is|为|[:：])\\s*)?';

/** A price without its currency: "price 4.5 for 500 pcs", "4.5 per piece". */
const unboundPrice = new RegExp(
  `${priceWord}${number}(?!\\d|[.,]\\d|\\s*(?:${currency}|pcs|pieces|件))|` +
    `(?<!\\d|\\d[.,]|${currency}\\s{0,3})${number}\\s*(?:per|/)\\s*(?:pcs?|piece|unit)(?!\\p{L})`,
  'iu',
);

export function hasUnboundPrice(text: string): boolean {
  return unboundPrice.test(text);
}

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

export const pieceUnits = `(?:${englishUnit('pcs?|pieces?|units?|sets?|unidades?|pièces?|Stück')}|[件套台個개]|штук|шт|قطعة)`;
const pieceUnit = new RegExp(`\\s*${pieceUnits}`, 'iuy');

export function quantities(text: string): QuantityRange[] {
  const ranges: QuantityRange[] = [];
  // The number before, which may begin a range: "500-999 pcs".
  let first = '';
  let firstEnd = 0;
  for (const { 0: digits, index } of text.matchAll(/\d[\d,]*/g)) {
    const end = index + digits.length;
    if (stands(pieceUnit, text, end)) {
      const isRange = first !== '' && /^\s*[-–]\s*$/.test(text.slice(firstEnd, index));
      const ends = [numberValue(isRange ? first : digits), numberValue(digits)];
      ranges.push([Math.min(...ends), Math.max(...ends)]);
      first = '';
    } else {
      first = digits;
      firstEnd = end;
    }
  }
  return ranges;
}

function stands(pattern: RegExp, text: string, at: number): boolean {
  pattern.lastIndex = at;
  return pattern.test(text);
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
