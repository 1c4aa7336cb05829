import type { BoundStore } from '../../db/bind-stores.ts';
import type { knowledgeSubscriptions } from '../../db/training/knowledge-subscriptions.ts';
import type { TrainingLibraryEntry, trainingLibrary } from '../../db/training/training-library.ts';
import { containsPhrase, coverage, expandTokens, isDomainTerm, isStopTerm, tokenize } from './text-match.ts';

const MAX_PROMPT_QA = 5;
const MAX_PROMPT_SNIPPETS = 6;
const MAX_PROMPT_POLICIES = 10;
const MIN_QA_SIMILARITY = 0.15;
const CITATION_TITLE_LIMIT = 80;

/** A question of the library that the message asks too. */
export interface TrainingLibraryHit {
  entry: TrainingLibraryEntry;
  matched: number;
  meaningfulMatched: number;
  matchedTerms: string[];
  similarity: number;
  strongMatched: number;
  languageMatch: 0 | 1;
  crossLanguage: boolean;
  /** The entry is about one model, and the customer named none. */
  modelMismatch: 0 | 1;
  expandedHits?: number;
}

/** A forbidden subject that the customer speaks of. */
type TrainingSceneHit = Pick<TrainingLibraryHit, 'entry' | 'similarity' | 'matched' | 'matchedTerms'>;

export interface TrainingCitation {
  sourceType: 'training_library';
  refId: string;
  kind: TrainingLibraryEntry['kind'];
  title: string;
  snippet: string;
  anchor: string;
  score: number;
  hitTerms: string[];
  verified: boolean;
  adopted: boolean;
  hitCount: number;
  sourceTitle?: string;
  sourceAnchor?: string;
  sourceNote?: string;
}

interface Chosen {
  hits: TrainingLibraryHit[];
  snippets: TrainingLibraryEntry[];
  policies: TrainingLibraryEntry[];
  forbidden: TrainingSceneHit[];
}

export interface TrainingLibraryResolution extends Chosen {
  query: string;
  forbiddenPhrases: string[];
  citations: TrainingCitation[];
  verdict: string;
  warnings: string[];
  kbScope: { configured: boolean; enabledKbIds: string[]; considered: number; skippedByScope: number };
}

type LibraryReads = Pick<
  BoundStore<typeof trainingLibrary> & BoundStore<typeof knowledgeSubscriptions>,
  'listResolvableTrainingLibraryEntries' | 'listTrainingKbSubscriptionRows'
>;

/** By words alone: no model is asked. */
export async function resolveLibrary(
  library: LibraryReads,
  owner: string,
  message: string,
  accountId: string | null,
): Promise<TrainingLibraryResolution> {
  const subscriptions = await library.listTrainingKbSubscriptionRows(owner);
  const configured = subscriptions.length > 0;
  const enabledKbIds = subscriptions.filter(Boolean);
  const scope = { configured, enabledKbIds, accountId };
  const { entries, skippedByScope } = await library.listResolvableTrainingLibraryEntries(owner, scope);
  const ofKind = (kind: TrainingLibraryEntry['kind']) => entries.filter((entry) => entry.kind === kind);
  const [allSnippets, allPolicies, allForbidden] = [ofKind('snippet'), ofKind('policy'), ofKind('forbidden')];
  const chosen: Chosen = {
    hits: rankQa(message, ofKind('qa')),
    snippets: selectSnippets(message, allSnippets),
    policies: allPolicies.slice(0, MAX_PROMPT_POLICIES),
    forbidden: allForbidden.filter(({ question }) => containsPhrase(message, question)).map(sceneHit),
  };
  const ungrouped = entries.filter(({ kbId }) => kbId === '').length;
  const warnings: [isDue: boolean, text: string][] = [
    [
      allPolicies.length > MAX_PROMPT_POLICIES,
      `政策条目 ${allPolicies.length} 条，已超过单次注入上限 ${MAX_PROMPT_POLICIES}，建议合并同义政策`,
    ],
    [
      allSnippets.length > MAX_PROMPT_SNIPPETS,
      `口径片段共 ${allSnippets.length} 条，本次按相关度取 ${chosen.snippets.length} 条`,
    ],
    [configured && enabledKbIds.length === 0, '当前账号一个知识库都没启用，本次只用未分组的自有语料'],
    [configured && ungrouped > 0, `另有 ${ungrouped} 条未分组语料始终参与（它们不属于任何知识库）`],
    [skippedByScope > 0, `有 ${skippedByScope} 条语料因所属知识库未启用而未参与本次检索`],
  ];
  return {
    query: message,
    ...chosen,
    forbiddenPhrases: allForbidden.map(({ answer }) => answer.trim()).filter(Boolean),
    citations: buildCitations(message, chosen),
    verdict: verdictOf(chosen),
    warnings: warnings.filter(([isDue]) => isDue).map(([, text]) => text),
    kbScope: { configured, enabledKbIds, considered: entries.length, skippedByScope },
  };
}

function sceneHit(entry: TrainingLibraryEntry): TrainingSceneHit {
  const matchedTerms = tokenize(entry.question);
  return { entry, similarity: 1, matched: matchedTerms.length, matchedTerms };
}

function verdictOf({ hits, snippets, policies, forbidden }: Chosen): string {
  const [best] = hits;
  const expanded = hits.some(({ expandedHits }) => expandedHits) ? '，含词典等价命中' : '';
  const similarity = best ? `（最高相似度 ${rounded(best.similarity, 2).toFixed(2)}${expanded}）` : '';
  const parts = [`命中 ${hits.length} 条问答${similarity}`, `引用 ${snippets.length} 条口径`];
  parts.push(`${policies.length} 条政策`);
  if (forbidden.length > 0) parts.push(`${forbidden.length} 条禁用场景命中`);
  return parts.join('；');
}

/** Halves go up; 0.625 gives 0.63. */
const rounded = (value: number, decimals: number) => Math.round(value * 10 ** decimals) / 10 ** decimals;

export const hasChinese = (text: string) => /[\u4e00-\u9fff]/.test(text);
export const isChineseEntry = ({ languages, question }: TrainingLibraryEntry) =>
  languages.includes('zh') || hasChinese(question);
const hasModel = (tokens: readonly string[]) => tokens.some((token) => /[a-z]\d\d|\d\d[a-z]/i.test(token));

/** The message's own tokens, then those that say the same in other words. */
function queryOf(message: string) {
  const tokens = tokenize(message);
  const { expanded } = expandTokens(tokens, message);
  return { tokens, expanded, all: new Set([...tokens, ...expanded]) };
}

const bareWords = (text: string) =>
  text
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim();

export function rankQa(message: string, entries: readonly TrainingLibraryEntry[]): TrainingLibraryHit[] {
  const query = queryOf(message);
  if (query.tokens.length === 0) return [];
  const meaningful = query.tokens.filter((token) => !isStopTerm(token)).length;
  const isShort = query.tokens.length <= 2 || meaningful <= 1;
  const isChinese = hasChinese(message);
  const namesModel = hasModel(query.tokens);
  const expansions = new Set(query.expanded);
  const said = bareWords(message);

  const hits = entries.map((entry): TrainingLibraryHit => {
    const tokens = tokenize(entry.question);
    const matchedTerms = tokens.filter((token) => query.all.has(token));
    const expandedHits = tokens.filter((token) => expansions.has(token)).length;
    const sameScript = isChineseEntry(entry) === isChinese;
    return {
      entry,
      matched: matchedTerms.length,
      meaningfulMatched: matchedTerms.filter((token) => !isStopTerm(token)).length,
      matchedTerms,
      similarity: coverage(matchedTerms.length, query.tokens.length + query.expanded.length, tokens.length),
      strongMatched: matchedTerms.filter(isDomainTerm).length,
      languageMatch: sameScript ? 1 : 0,
      crossLanguage: !sameScript,
      modelMismatch: !namesModel && hasModel(tokens) ? 1 : 0,
      ...(expandedHits > 0 && { expandedHits }),
    };
  });

  function isAbout(hit: TrainingLibraryHit): boolean {
    // "How much is it?" holds common words only, and still is the question that was stored.
    if (bareWords(hit.entry.question) === said) return true;
    const { matched, meaningfulMatched, strongMatched, crossLanguage, expandedHits = 0 } = hit;
    // A pasted piece of chat holds many words by chance.
    const looksLikeQuestion = hit.entry.question.trim().length <= 80;
    const isStrong = strongMatched >= 1 && looksLikeQuestion;
    if (hit.similarity < MIN_QA_SIMILARITY || (isShort && !looksLikeQuestion)) return false;
    if (matched >= 2 && (meaningfulMatched >= 2 || isStrong)) return true;
    return isStrong && (isShort || (crossLanguage && expandedHits >= 1 && meaningful <= 2));
  }

  return hits
    .filter(isAbout)
    .sort(
      (left, right) =>
        // Answers leave untranslated, so those in the customer's script come first.
        right.languageMatch - left.languageMatch ||
        left.modelMismatch - right.modelMismatch ||
        right.similarity - left.similarity ||
        right.strongMatched - left.strongMatched ||
        right.entry.priority - left.entry.priority,
    )
    .slice(0, MAX_PROMPT_QA);
}

const textTokens = ({ question, answer }: TrainingLibraryEntry) => new Set(tokenize(`${question} ${answer}`));

export function selectSnippets(
  message: string,
  entries: readonly TrainingLibraryEntry[],
): TrainingLibraryEntry[] {
  if (entries.length <= MAX_PROMPT_SNIPPETS) return [...entries];
  const query = [...queryOf(message).all];
  return entries
    .map((entry) => {
      const tokens = textTokens(entry);
      return { entry, overlap: query.filter((token) => tokens.has(token)).length };
    })
    .sort(
      (left, right) =>
        right.overlap - left.overlap ||
        right.entry.priority - left.entry.priority ||
        Date.parse(right.entry.updatedAt) - Date.parse(left.entry.updatedAt),
    )
    .slice(0, MAX_PROMPT_SNIPPETS)
    .map(({ entry }) => entry);
}

/** What a reply rests on, the main ground first. */
export function buildCitations(message: string, chosen: Chosen): TrainingCitation[] {
  const query = [...queryOf(message).all];
  const citations = new Map<string, TrainingCitation>();
  const cite = (entry: TrainingLibraryEntry, score: number, hitTerms: string[]) => {
    if (!citations.has(entry.id)) citations.set(entry.id, citationOf(entry, score, hitTerms));
  };
  for (const { entry, similarity, matchedTerms } of chosen.hits) cite(entry, similarity, matchedTerms);
  for (const entry of chosen.snippets) {
    const tokens = textTokens(entry);
    const terms = query.filter((token) => tokens.has(token));
    cite(entry, query.length > 0 ? terms.length / query.length : 0, terms);
  }
  for (const entry of chosen.policies) cite(entry, 1, []);
  for (const { entry, matchedTerms } of chosen.forbidden) cite(entry, 1, matchedTerms);
  return [...citations.values()];
}

function citationOf(entry: TrainingLibraryEntry, score: number, hitTerms: string[]): TrainingCitation {
  const { kind, question, answer, sourceTitle, sourceAnchor, sourceNote } = entry;
  return {
    sourceType: 'training_library',
    refId: entry.id,
    kind,
    title: clipText(kind === 'qa' && question.trim() ? question : answer, CITATION_TITLE_LIMIT),
    snippet: clipText(answer, 200),
    anchor: kind === 'qa' ? '' : clipText(question, CITATION_TITLE_LIMIT),
    score: rounded(score, 3),
    hitTerms: hitTerms.slice(0, 12),
    verified: entry.verified,
    adopted: entry.adoptedCount > 0,
    hitCount: entry.hitCount,
    ...(sourceTitle && { sourceTitle }),
    ...(sourceAnchor && { sourceAnchor }),
    ...(sourceNote && { sourceNote }),
  };
}

function clipText(text: string, limit: number): string {
  const plain = text.replace(/\s+/g, ' ').trim();
  return plain.length <= limit ? plain : `${Array.from(plain).slice(0, limit).join('')}…`;
}
