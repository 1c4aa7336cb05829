import bidiFactory from 'bidi-js';

// Arabic and Hebrew are read from right to left, the numbers and Latin words among them from left to right.

// Its types give it a default export that it doesn't have.
const bidi = (bidiFactory as unknown as typeof bidiFactory.default)();

const rightToLeft = '\\u0590-\\u08FF\\uFB1D-\\uFDFF\\uFE70-\\uFEFC';
const hasRightToLeft = new RegExp(`[${rightToLeft}]`);
const inner = `[^()\\n${rightToLeft}]`;
const bracketed = `\\(${inner}*\\)`;
/** Latin words and numbers with all that stands between them. A bracket belongs to them only together with its partner. */
const latinPhrase = new RegExp(
  `\\+?[\\p{Script=Latin}\\d](?:(?:${bracketed}|${inner})*(?:[\\p{Script=Latin}\\d%]|${bracketed}))?\\.?`,
  'gu',
);
/** Say how a text is read and are not drawn. */
export const readingMark = /[\u200E\u200F\u202A-\u202E\u2066-\u2069]/;

/** The first letter of a paragraph says how the whole is read. */
const latinStart = /^(?=[^\p{L}\n]*\p{Script=Latin})/gmu;

/**
 * The usual rules turn the groups of a phone number around as soon as Arabic stands before it: +966 11 456 becomes
 * 456 11 966+. Marked as one phrase they stay as they are. Such a phrase says nothing of what stands around it.
 */
export const withLatinPhrases = (text: string): string =>
  hasRightToLeft.test(text)
    ? text.replace(latinPhrase, '\u2066$&\u2069').replace(latinStart, '\u200E')
    : text;

/** For each place in a text, odd where it is read from right to left; nothing for a text that never is. */
export const readingLevels = (text: string): Uint8Array | undefined =>
  hasRightToLeft.test(text) ? bidi.getEmbeddingLevels(text).levels : undefined;

/** What opens a bracket closes it when read from the other side. */
export const mirrored = (character: string): string => bidi.getMirroredCharacter(character) ?? character;

/** The parts of a line as they stand on paper, from left to right. A blank at its end would stand on the left. */
export function inPrintedOrder<Part extends { value: string; level: number }>(line: readonly Part[]): Part[] {
  const printed = line.slice(0, 1 + line.findLastIndex(({ value }) => value.trim()));
  for (let level = Math.max(0, ...line.map((part) => part.level)); level > 0; level -= 1) {
    for (let start = 0; start < printed.length; start += 1) {
      let end = start;
      while ((printed[end]?.level ?? 0) >= level) end += 1;
      printed.splice(start, end - start, ...printed.slice(start, end).reverse());
      start = end;
    }
  }
  return printed;
}
