import { literal } from '../../../shared/text.ts';
import type { Conversation } from '../../../shared/types.ts';
import type { Repository } from '../../db/repository.ts';
import { pieceUnits } from '../commercial-claims/trade-words/patterns.ts';

const CUSTOMER = '客户';
/**
 * Chinese is written without blanks: in "请Anna确认" the name stands by itself. Thai vowels are marks, not letters, and part
 * the word "กันกี่" as little; the mark in "❤️" belongs to no writing.
 */
const letter = '(?![\\p{Script=Han}\\p{Script=Inherited}])[\\p{L}\\p{M}\\p{N}]';
const alone = (pattern: string) => `(?<!${letter})${pattern}(?!${letter})`;
/** Phones write a number with dashes of their own, and Chinese keyboards with wide brackets. */
const betweenDigits = '[\\s().（）/\\p{Pd}]*';

/** Those of the channel first: the other pattern would take the end of one and leave the number. */
const addresses = [
  /(?<!\d)\d{6,}(?::\d+)?@(?:s\.whatsapp\.net|lid|g\.us)/gi,
  /(?<![\w.+-])[\w.+-]+@[\w.-]+\.[a-z]{2,}/gi,
];
/** What stands on the next line is another number. */
const nextDigit = '(?:(?:[^\\S\\n]|[().（）\\p{Pd}])*\\d)';
/** "Mobile 1000-5000 pcs" names quantities, and "+49 170 1234567 - 500 pcs" one of them. */
const numberEnd = `(?!\\d|\\s*${pieceUnits})`;
/** "10 000+ 500 pcs" is none, nor is a tolerance of "+0.05 -0.05 1200 mm". */
const internationalNumber = new RegExp(`(?<!${letter})\\+(?!0)\\d${nextDigit}{7,14}${numberEnd}`, 'giu');
/** Blanks after the label fit in one way only: two runs of them side by side would take minutes over a long one. */
const labelledNumber = new RegExp(
  `((?<![\\p{L}\\p{N}_])(?:phone|telephone|tel|mobile|whatsapp|wechat)(?![\\p{L}\\p{N}_])|电话|手機|手机|微信|联系号码|聯絡號碼)` +
    `(\\s*(?:[:：=]\\s*)?)\\+?\\d${nextDigit}{6,14}${numberEnd}`,
  'giu',
);

type Redact = (text: string) => string;

/**
 * What of a name is hidden. `whole`: all of it, exactly as it is written, since of what a customer called "Best Price" asks
 * little would be left otherwise. `parts`: each of its words in any case, with all that looks like an address or a number to
 * call, where a model only explains what was said.
 */
type NameRule = 'whole' | 'parts';

/**
 * Puts "客户" in place of a contact's names and numbers. A name in letters has to stand by itself, and one character is no
 * name: a contact called "M" takes nothing from "MOQ". In "Maria A100" the user has noted what she buys.
 */
export function identityRedactor(
  identities: readonly (string | null | undefined)[],
  rule: NameRule,
  standIn = CUSTOMER,
): Redact {
  if (rule === 'whole') return hiding(patternsOf(identities, 'gu'), standIn);
  const parts = identities.flatMap((identity) => identity?.split(/[\s·]+/) ?? []);
  const values = [...identities, ...parts.filter((part) => !/\d/.test(part))];
  const hide = hiding([...patternsOf(values, 'giu'), ...addresses, internationalNumber], standIn);
  return (text) => hide(text).replace(labelledNumber, `$1$2${standIn}`);
}

/** Hides whom the conversation is with. */
export async function customerRedactor(
  repository: Pick<Repository, 'getContact'>,
  { contactId, contactName, contactPhone }: Conversation,
  owner: string,
  rule: NameRule,
): Promise<Redact> {
  const contact = await repository.getContact(owner, contactId);
  const { alias, displayName, typedName, profileName, phone } = contact ?? {};
  const names = [alias, displayName, typedName, profileName, contactName];
  return identityRedactor([...names, phone, contactPhone], rule);
}

function hiding(patterns: readonly RegExp[], standIn: string): Redact {
  return (text) => patterns.reduce((hidden, pattern) => hidden.replace(pattern, standIn), text);
}

function patternsOf(identities: readonly (string | null | undefined)[], flags: string): RegExp[] {
  return [...new Set(identities.map((value) => value?.trim() ?? ''))]
    .filter((value) => Array.from(value).length > 1)
    .sort((a, b) => b.length - a.length)
    .flatMap((value) => {
      const name = /\p{Script=Han}/u.test(value) ? literal(value) : alone(literal(value));
      const digits = value.replace(/\D/g, '');
      const isNumber = /^[+\d\s().-]+$/.test(value) && digits.length >= 7 && digits.length <= 15;
      const number = alone(`(?:\\+|00${betweenDigits})?${[...digits].join(betweenDigits)}`);
      return [...(isNumber ? [new RegExp(number, flags)] : []), new RegExp(name, flags)];
    });
}
