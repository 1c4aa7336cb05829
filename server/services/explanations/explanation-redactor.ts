import { literal } from '../../../shared/text.ts';
import type { Conversation } from '../../../shared/types.ts';
import type { Repository } from '../../db/repository.ts';

const CUSTOMER = '客户';
/** Chinese is written without blanks: in "请Anna确认" the name stands by itself. */
const letter = '(?!\\p{Script=Han})[\\p{L}\\p{N}]';
const alone = (pattern: string) => `(?<!${letter})${pattern}(?!${letter})`;
/** Phones write a number with dashes of their own, and Chinese keyboards with wide brackets. */
const betweenDigits = '[\\s().（）/\\p{Pd}]*';

/** Those of the channel first: the other pattern would take the end of one and leave the number. */
const addresses = [
  /(?<!\d)\d{6,}(?::\d+)?@(?:s\.whatsapp\.net|lid|g\.us)/gi,
  /(?<![\w.+-])[\w.+-]+@[\w.-]+\.[a-z]{2,}/gi,
];
/** Blanks after the label fit in one way only: two runs of them side by side would take minutes over a long one. */
const labelledNumber =
  /((?<![\p{L}\p{N}_])(?:phone|telephone|tel|mobile|whatsapp)(?![\p{L}\p{N}_])|电话|手機|手机|联系号码|聯絡號碼)(\s*(?:[:：=]\s*)?)\+?\d(?:[\s().-]*\d){6,14}(?!\d)/giu;

/**
 * Puts "客户" in place of a contact's names and numbers, in whatever way they are written. A name in letters has to stand
 * by itself, and one character is no name: a contact called "M" takes nothing from "MOQ".
 */
export function explanationRedactor(identities: readonly (string | null | undefined)[]) {
  const values = identities.flatMap((identity) => [identity, ...(identity?.split(/[\s·]+/) ?? [])]);
  const patterns = [...new Set(values.map((value) => value?.trim() ?? ''))]
    .filter((value) => value.length >= 2)
    .sort((a, b) => b.length - a.length)
    .flatMap(patternsOf);
  return (text: string): string => {
    let hidden = text;
    for (const pattern of [...patterns, ...addresses]) hidden = hidden.replace(pattern, CUSTOMER);
    return hidden.replace(labelledNumber, `$1$2${CUSTOMER}`);
  };
}

/** Hides whom the conversation is with. */
export async function customerRedactor(
  repository: Pick<Repository, 'getContact'>,
  { contactId, contactName, contactPhone }: Conversation,
  owner: string,
) {
  const contact = await repository.getContact(contactId, owner);
  return explanationRedactor([
    contact?.alias,
    contact?.displayName,
    contact?.phone,
    contactName,
    contactPhone,
  ]);
}

function patternsOf(value: string): RegExp[] {
  const name = /\p{Script=Han}/u.test(value) ? literal(value) : alone(literal(value));
  const digits = value.replace(/\D/g, '');
  const isNumber = /^[+\d\s().-]+$/.test(value) && digits.length >= 7 && digits.length <= 15;
  const number = isNumber
    ? [new RegExp(alone(`(?:\\+|00${betweenDigits})?${[...digits].join(betweenDigits)}`), 'gu')]
    : [];
  return [...number, new RegExp(name, 'giu')];
}
