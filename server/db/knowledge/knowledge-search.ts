import { type KnowledgeEntry, matchKnowledgeTerms } from '../../../shared/knowledge/knowledge.ts';
import type { KnowledgeData } from '../../../shared/knowledge/knowledge-schema.ts';
import { containsPrivateKnowledge } from '../../../shared/knowledge/private-content.ts';
import { compareCodeUnits } from '../../../shared/text.ts';

const MOST_RESULTS = 5;

const stopWords = new Set(
  `the a an is are was were of for to in on at we you your our and or but can could would should what which how do
   does have has it this that please with need want us de la el los las que por para un una en y et le les des du il
   je nous vous der die das und ich sie ist ein eine`.split(/\s+/),
);

/** Entries are written in Chinese: a foreign question also looks for its subject in that language. */
const aliases: readonly (readonly [trigger: RegExp, words: string])[] = [
  [/expensive|cheaper|price|caro|precio|嫌贵/, '价格 嫌贵'],
  [/discount|bargain|descuento|砍价/, '折扣 砍价'],
  [/sample|muestra|样品/, '样品'],
  [/payment|invoice|pay|pago|付款/, '付款 尾款'],
  [/lead\s*time|delivery|schedule|plazo|交期/, '交期 运输'],
  [/quality|defect|calidad|质量/, '质量'],
  [/exclusive|distributor|exclusiv|独家/, '独家 代理'],
];

/**
 * The entries that say most about the text, the best first and at most five. Working steps are for people to read, and
 * entries that wait to be sorted, are switched off or tell of internal costs stay out of what a model reads.
 */
export function rankKnowledge(
  entries: readonly KnowledgeEntry[],
  query: string,
  limit = MOST_RESULTS,
): KnowledgeEntry[] {
  if (!query.trim()) return [];
  const candidates = entries.filter(isSearched);
  const text = query.toLowerCase();
  const words = wordsOf(text);
  const named = new Set(matchKnowledgeTerms(candidates, query, candidates.length));
  return candidates
    .map((entry) => ({
      entry,
      score: (named.has(entry) ? 40 : 0) + literalScore(entry.data, text) + wordScore(entry.data, words),
    }))
    .filter(({ score }) => score > 0)
    .sort(
      (a, b) =>
        b.score - a.score ||
        Number(b.entry.favorite) - Number(a.entry.favorite) ||
        compareCodeUnits(a.entry.id, b.entry.id),
    )
    .slice(0, Math.min(Math.max(limit, 1), MOST_RESULTS))
    .map(({ entry }) => entry);
}

function isSearched({ active, review, data }: KnowledgeEntry): boolean {
  return active && review.status !== 'pending' && data.kind !== 'sop' && !containsPrivateKnowledge(data);
}

/** Each word once; longer Chinese runs also as their pairs, as often as they occur, since nothing parts their words. */
function wordsOf(text: string): string[] {
  const known = aliases.filter(([trigger]) => trigger.test(text)).map(([, added]) => added);
  const found = [text, ...known].join(' ').match(/[a-z0-9]+(?:[/-][a-z0-9]+)*|\p{Script=Han}{2,}/gu) ?? [];
  const words = [...new Set(found)].filter((word) => word.length >= 2 && !stopWords.has(word));
  return [...words, ...words.flatMap(pairsOf)];
}

function pairsOf(word: string): string[] {
  if (word.length <= 2 || !/^\p{Script=Han}/u.test(word)) return [];
  const characters = Array.from(word);
  return characters.slice(1).map((character, index) => `${characters[index]}${character}`);
}

/** A case whose scene or wording stands in the text as it is. */
function literalScore(data: KnowledgeData, text: string): number {
  if (data.kind !== 'case') return 0;
  return [data.scene, ...data.reusableLines]
    .map((key) => key.toLowerCase())
    .filter((key) => key.length >= 2 && text.includes(key))
    .reduce((score, key) => score + key.length + 10, 0);
}

function wordScore(data: KnowledgeData, words: readonly string[]): number {
  const body = bodyOf(data).join(' ').toLowerCase();
  return words.reduce((score, word) => score + (body.includes(word) ? word.length : 0), 0);
}

function bodyOf(data: KnowledgeData): string[] {
  switch (data.kind) {
    case 'term':
      return [data.term, data.termZh, data.short, data.detail, ...data.related];
    case 'case':
      return [data.scene, data.customerSay, data.blocker, ...data.reusableLines];
    case 'sop':
      return [];
  }
}
