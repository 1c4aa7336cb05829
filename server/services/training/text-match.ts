import { saying } from '../commercial-claims/trade-words/patterns.ts';
import { stopTerms, tradeTermExpansions } from './trade-terms.ts';

// Finds the stored texts that a customer's message is about, by words alone: no model is asked. Tokens are distinct
// words, and pairs of adjacent characters where a script has no blanks between words.

export const CJK_PATTERN = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]/u;
const MIN_WORD_LENGTH = 3;

export function tokenize(text: string | null | undefined): string[] {
  const segments = (text ?? '').toLowerCase().split(/[^\p{L}\p{N}]+/u);
  return [...new Set(segments.flatMap(tokensOf))];
}

function tokensOf(segment: string): string[] {
  if (!CJK_PATTERN.test(segment)) return segment.length >= MIN_WORD_LENGTH ? [segment] : [];
  const characters = Array.from(segment);
  if (characters.length === 1) return characters;
  return characters.slice(1).map((character, index) => `${characters[index]}${character}`);
}

/** How many of the left tokens are among the right ones. */
export function sharedTokens(left: readonly string[], right: readonly string[]): number {
  const known = new Set(right);
  return left.filter((token) => known.has(token)).length;
}

/** The covered share of the shorter side: a short question isn't lost in a long answer. */
export function coverage(matched: number, leftSize: number, rightSize: number): number {
  const shorter = Math.min(leftSize, rightSize);
  return shorter === 0 ? 0 : Math.min(1, matched / shorter);
}

export function scoreText(
  query: readonly string[],
  candidate: string | null | undefined,
): { matched: number; similarity: number } {
  const tokens = tokenize(candidate);
  const matched = sharedTokens(query, tokens);
  return { matched, similarity: coverage(matched, query.length, tokens.length) };
}

const inOtherLanguages = tradeTermExpansions.flatMap(([, terms, column]) =>
  column ? [[saying(column), terms] as const] : [],
);

/**
 * The query's tokens, and those that name the same trade subjects in other words. Only queries are expanded; both kinds
 * weigh the same, and both count for the query's size.
 */
export function expandTokens(
  tokens: readonly string[],
  query: string,
): { original: readonly string[]; expanded: string[] } {
  const text = query.normalize('NFKC').toLowerCase();
  const named = tradeTermExpansions.filter(([trigger]) => trigger.test(text));
  const asked = named.length > 0 ? named : inOtherLanguages.filter(([words]) => words.test(text));
  const known = new Set(tokens);
  const found = new Set(asked.flatMap(([, terms]) => terms.flatMap(tokenize)));
  return { original: tokens, expanded: [...found].filter((token) => !known.has(token)) };
}

/** Blanks count as one, but never as none: "e shi" isn't in "freeshipping". */
export function containsPhrase(text: string, phrase: string): boolean {
  const searched = withSingleBlanks(phrase).trim();
  return searched !== '' && withSingleBlanks(text).includes(searched);
}

const withSingleBlanks = (text: string) => text.toLowerCase().replace(/\s+/g, ' ');

/** Too common to tell what a message is about. `tokenize` keeps such words. */
export const isStopTerm = (token: string) => stopTerms.has(token);

const domainTerms = new Set(tradeTermExpansions.flatMap(([, terms]) => terms.flatMap(tokenize)));

/** A subject of the trade, such as "price" or "交期". */
export const isDomainTerm = (token: string) => domainTerms.has(token);
