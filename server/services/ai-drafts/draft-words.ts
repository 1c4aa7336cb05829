import { commercialAssertionText } from '../commercial-claims/clauses.ts';

/** What the review of a draft reads out of its words. */

// The machine's own language must not decide where a sentence ends.
const sentenceSegmenter = new Intl.Segmenter('en', { granularity: 'sentence' });
const wordSegmenter = new Intl.Segmenter('en', { granularity: 'word' });

export function sentencesOf(text: string): string[] {
  return text
    .split(/\n+/)
    .flatMap((line) => Array.from(sentenceSegmenter.segment(line), ({ segment }) => segment.trim()))
    .filter(Boolean);
}

export function wordCount(text: string): number {
  return Array.from(wordSegmenter.segment(text)).filter(({ isWordLike }) => isWordLike).length;
}

const leadingThanks =
  /^(?:谢谢您的消息|感谢您的(?:消息|来信))[，,。.!！\s]*|^(?:thank you|thanks) for your message[,.!\s]*/i;

export function withoutThanks(sentence: string): string {
  return sentence.replace(leadingThanks, '').trim();
}

const confirmation =
  /(?:confirm|check).{0,50}factory|工厂.{0,20}(?:核实|确认)|(?:核实|确认).{0,20}工厂|我先核实/is;

/** Whether the sentence only says that the factory will be asked. */
export function isConfirmation(sentence: string): boolean {
  return confirmation.test(sentence);
}

const codes = 'USD|EUR|CNY|RMB|JPY|GBP|AUD|CAD|HKD|SGD|RUB|AED|BRL|MXN|CHF|INR|KRW|THB|VND|SAR';
const terms = 'EXW|FCA|FAS|FOB|CFR|CIF|CPT|CIP|DAP|DPU|DDP';
const before = new RegExp(
  `(?:\\b(?:${codes})|\\p{Sc})\\s*$|` +
    `(?:\\b(?:MOQ|price|discount|lead time|delivery|quantity|${terms})|价格|单价|最低|折扣|交期|起订量|数量)` +
    '(?:\\s*(?:is|of|at|in))?\\s*(?:[:：=]\\s*)?$',
  'iu',
);
const pieces = 'pcs?|pieces?|units?|sets?';
const after = new RegExp(
  `^\\s*(?:(?:${codes}|${pieces}|(?:(?:working|business|calendar)\\s+)?days?|weeks?|months?|years?|hours?|` +
    `(?:per|an?)\\s+(?:${pieces})|each|dollar[si]?|dolar|dólares|euros?|pounds?|yuan|yen|cents?|percent)\\b|` +
    '\\p{Sc}|元|美元|欧元|美金|块|ドル|달러|ดอลลาร์|đô|دولار|%|件|套|天|周|个月|个?工作日|小时|折|成)',
  'iu',
);
/** "USD 2.50-1.90" and "500/800 pcs" name two amounts, and the currency or unit of both only once. */
const joint = /^\s*[-–—~～/至到]\s*$/;

/** The numbers that are asserted as a price, a quantity, a time or a term. "3 photos" is none. */
export function commercialNumbers(text: string): number[] {
  const said = commercialAssertionText(text);
  const values: number[] = [];
  // The numbers so far that are joined to the current one, and wait for its unit.
  let waiting: number[] = [];
  let isCommercial = false;
  let lastEnd = 0;
  for (const { 0: digits, index } of said.matchAll(/\d+(?:[.,]\d+)*/g)) {
    const end = index + digits.length;
    if (!joint.test(said.slice(lastEnd, index))) [waiting, isCommercial] = [[], false];
    waiting.push(Number(digits.replaceAll(',', '')));
    isCommercial ||=
      before.test(said.slice(Math.max(0, index - 28), index)) || after.test(said.slice(end, end + 28));
    if (isCommercial) values.push(...waiting.splice(0));
    lastEnd = end;
  }
  return values;
}
