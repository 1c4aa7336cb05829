import type { Currency } from '../../../../shared/currencies.ts';
import { formatAmount } from '../../../../shared/documents/price-format.ts';

/** As contracts write an amount, so that no digit can be changed: "USD ONE THOUSAND AND 50/100 ONLY". */
export function amountInWords(amount: number, currency: Currency, language: string): string {
  const [whole = '0', cents = '00'] = formatAmount(amount, currency).replaceAll(',', '').split('.');
  if (language === 'zh') return `${currency} ${financialNumerals(Number(whole))}元${chineseCents(cents)}`;
  const fraction = cents === '00' ? '' : ` and ${cents}/100`;
  return `${currency} ${words(Number(whole))}${fraction} only`.toUpperCase();
}

const units =
  'zero one two three four five six seven eight nine ten eleven twelve thirteen fourteen fifteen sixteen seventeen eighteen nineteen'.split(
    ' ',
  );
const tens = ' ten twenty thirty forty fifty sixty seventy eighty ninety'.split(' ');
const scales = [
  [1e12, 'trillion'],
  [1e9, 'billion'],
  [1e6, 'million'],
  [1000, 'thousand'],
  [100, 'hundred'],
] as const;

function words(whole: number): string {
  if (whole < 20) return units[whole] ?? '';
  if (whole < 100) {
    const unit = whole % 10;
    return `${tens[Math.floor(whole / 10)]}${unit ? `-${units[unit]}` : ''}`;
  }
  const [size, name] = scales.find(([least]) => whole >= least) ?? scales[4];
  const rest = whole % size;
  return `${words(Math.floor(whole / size))} ${name}${rest ? ` ${words(rest)}` : ''}`;
}

const numerals = [...'零壹贰叁肆伍陆柒捌玖'];
const places = ['仟', '佰', '拾', ''];
const groups = [
  [1e12, '万亿'],
  [1e8, '亿'],
  [1e4, '万'],
  [1, ''],
] as const;

function financialNumerals(whole: number): string {
  let written = '';
  let skipped = false;
  for (const [size, unit] of groups) {
    const group = Math.floor(whole / size) % 10_000;
    if (group > 0) {
      const zero = written && (skipped || group < 1000) ? '零' : '';
      written += `${zero}${groupNumerals(group)}${unit}`;
    }
    skipped = group === 0;
  }
  return written || '零';
}

/** One zero stands for all between two digits, none for those at the end. */
function groupNumerals(group: number): string {
  const digits = [...String(group).padStart(4, '0')];
  return digits
    .map((digit, index) => (digit === '0' ? '0' : `${numerals[Number(digit)]}${places[index]}`))
    .join('')
    .replace(/^0+|0+$/g, '')
    .replace(/0+/g, '零');
}

function chineseCents(cents: string): string {
  const [tenths, hundredths] = [Number(cents[0]), Number(cents[1])];
  if (!tenths && !hundredths) return '整';
  return `${numerals[tenths]}${tenths ? '角' : ''}${hundredths ? `${numerals[hundredths]}分` : ''}`;
}
