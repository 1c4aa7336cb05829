import { sentencesOf } from '../sentences.ts';
import { containsPrivateKnowledge } from './private-content.ts';

/** From here on two sentences say the same. */
export const KNOWLEDGE_SIMILARITY_THRESHOLD = 0.85;

const SHORTEST = 20;
const LONGEST = 300;

const languageLabel = /^(?:EN|ZH|中文|英文)\s*[:：]\s*/i;
const fact =
  /\b(?:price|FOB|CIF|EXW|DDP|USD|EUR|CNY|lead\s*time|days?|payment|deposit|balance|certif\w*|MOQ|minimum order|CE|ISO|FDA|RoHS)\b|价格|单价|交期|付款|订金|定金|尾款|认证|起订|最小订量/i;
const talk =
  /[?？¿]|^(?:could|would|can|shall|please|let me|thank|hello|hi\b)|请问|能否|是否|谢谢|您好|需要.*确认/i;

/** The sentence of an adopted draft that is worth keeping: one with facts, else any that is no question or greeting. */
export function captureConclusion(text: string): string | null {
  const candidates = sentencesOf(text)
    .map((sentence) => sentence.trim().replace(languageLabel, '').trim())
    .filter((sentence) => Array.from(sentence).length >= SHORTEST && !talk.test(sentence))
    .filter((sentence) => !containsPrivateKnowledge(sentence));
  const conclusion = candidates.find((sentence) => fact.test(sentence)) ?? candidates[0];
  if (!conclusion) return null;
  const characters = Array.from(conclusion);
  return characters.length <= LONGEST ? conclusion : `${characters.slice(0, LONGEST - 1).join('')}…`;
}

/** From 0 to 1: how many runs of three characters two texts share, whatever their case, blanks and punctuation. */
export function knowledgeSimilarity(one: string, other: string): number {
  const [left, right] = [plainCharacters(one), plainCharacters(other)];
  if (left.join('') === right.join('')) return left.length > 0 ? 1 : 0;
  if (Math.min(left.length, right.length) < 3) return 0;
  const counts = new Map<string, number>();
  for (const run of runsOfThree(left)) counts.set(run, (counts.get(run) ?? 0) + 1);
  let shared = 0;
  for (const run of runsOfThree(right)) {
    const count = counts.get(run) ?? 0;
    if (count === 0) continue;
    shared++;
    counts.set(run, count - 1);
  }
  return (2 * shared) / (left.length + right.length - 4);
}

function plainCharacters(text: string): string[] {
  return Array.from(
    text
      .normalize('NFKC')
      .toLowerCase()
      .replace(/[^\p{L}\p{N}]+/gu, ''),
  );
}

function runsOfThree(characters: readonly string[]): string[] {
  return characters.slice(2).map((last, index) => `${characters[index]}${characters[index + 1]}${last}`);
}
